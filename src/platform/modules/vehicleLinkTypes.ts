import type { Events } from './events';
import type { GattDump, UartProfile } from './gattUart';

export type BluetoothState = 'notDetermined' | 'poweredOn' | 'poweredOff' | 'unauthorized' | 'unsupported';

export interface ScannedAdapter {
  id: string;
  transport?: 'ble' | 'spp';
  name?: string;
  /** dBm */
  rssi?: number;
  serviceUuids: string[];
  seenUs: number;
}

export interface VehicleLinkEvents {
  onBluetoothState: { state: BluetoothState };
  onScanBatch: { devices: ScannedAdapter[] };
  /** The scan ended by itself. */
  onScanEnd: Record<string, never>;
  /** The whole list after a change. */
  onMfiChange: { accessories: { id: string; name: string }[] };
  /** "disconnected": the link dropped by itself. */
  onLinkState: { state: string; reason?: string };
  /** Text that came outside an exchange, in order. */
  onUnsolicited: { text: string; rxUs: number };
}

export interface ConnectRequest {
  id: string;
  transport: string;
  /** 0: no limit. */
  timeoutMs: number;
  /** In order of preference. */
  profiles: UartProfile[];
  preferred?: [service: string, notify: string, write: string];
}

export interface ConnectAnswer {
  gatt?: { service: string; notify: string; write: string };
  gattDump: GattDump;
  deviceInfo: { name?: string; model?: string };
  protocol: string | null;
}

/** Bluetooth adapters with a UART, one connected at a time. Failures carry a `code`. */
export interface VehicleLink extends Events<VehicleLinkEvents> {
  nowUs(): number;
  getBluetoothState(): BluetoothState;
  /** Ready to scan and connect when it resolves; repeatable. */
  initialize(restoreIdentifier: string): Promise<void>;
  /**
   * Reports devices that offer one of the services, given in 16-bit or full form, or whose name begins in one of these
   * ways: many adapters do not advertise their service. Without names a chooser offers whatever is near.
   */
  startScan(serviceUuids: string[], namePrefixes?: string[]): void;
  /** The scan is a chooser, which opens only after a tap and stays until the user closes it. */
  scanNeedsTap?: true;
  stopScan(): void;
  /** Whether the device can be connected without asking the user for it; absent: every one can. */
  isAllowed?(id: string): boolean;
  getMfiAccessories(): { id: string; name: string }[];
  showMfiPicker(filter: null): Promise<void>;
  /**
   * Resolves when commands can go out. Codes told apart: "bluetooth-off", "bluetooth-unauthorized",
   * "no-uart-service" (the message is the device's services as JSON), "device-not-found".
   */
  connect(request: ConnectRequest): Promise<ConnectAnswer>;
  /** Ends the connection, or a pending connect. */
  disconnect(): Promise<void>;
  /**
   * Sends the command with a carriage return and collects the answer up to the prompt. One at a time. A
   * time-out resolves with what came; codes of failures: "link-lost", "not-connected".
   */
  transact(
    command: string,
    timeoutMs: number,
  ): Promise<{ raw: string; status: 'ok' | 'timeout'; txUs: number; rxUs: number }>;
  writeRaw(text: string): Promise<void>;
  wakeSupported?(): boolean;
  wakeDevices?(): { address: string; name?: string }[];
  /** Shows the system's picker. */
  addWakeDevice?(adapterId: string | null): Promise<{ address: string; name?: string } | null>;
  forgetWakeDevice?(address: string): void;
}

/** What a device could not do; callers decide by `code`. */
export class LinkFailure extends Error {
  constructor(
    readonly code: string,
    message = code,
  ) {
    super(message);
    this.name = 'LinkFailure';
  }
}
