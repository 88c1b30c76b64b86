import type { GattDump } from '../../platform/modules/gattUart';

/** The UART service and characteristics an adapter was reached by. */
export interface GattTriple {
  service: string;
  notify: string;
  write: string;
}

export interface ConnectResult {
  /** Absent where the link has none (emulators, accessories). */
  gatt?: GattTriple;
  gattDump?: GattDump;
  deviceInfo?: { name?: string; model?: string };
  protocol?: string | null;
}

export interface TransportReply {
  /** All that came: echo, lines and the closing ">"; on a time-out whatever arrived. */
  raw: string;
  status: 'ok' | 'timeout';
  txUs: number;
  rxFirstUs?: number;
  rxUs: number;
}

/** A byte link to an ELM327-type adapter: all that the layers above know of Bluetooth. */
export interface LinkTransport {
  /** "ble", "spp", "mfi", "emulator" or another word of the scan. */
  readonly kind: string;
  /** `wait`: without a time limit. Rejects with an error carrying a `code`. */
  connect(options?: { wait?: boolean }): Promise<ConnectResult>;
  /** Afterwards no loss is reported for this connection. */
  disconnect(): Promise<void>;
  /** One command and its whole answer. A missing answer is a "timeout"; only an unusable link rejects. */
  exchange(command: string, timeoutMs: number): Promise<TransportReply>;
  /** Writes the text as it is and waits for no answer. Without it there is no listening to the CAN bus. */
  writeRaw?(text: string): Promise<void>;
  /** Text that came outside an exchange, with its arrival time. */
  onUnsolicited(listener: (text: string, rxUs: number) => void): () => void;
  /** The link dropped by itself; told at most once per connection. */
  onLinkLost(listener: (reason: string) => void): () => void;
}
