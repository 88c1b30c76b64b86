import type { EngineState } from '../../nav/mapmatch/inputs';
import type { ConnectResult } from '../adapters/linkTransport';
import type { RankResult } from '../adapters/ranking';
import type { CanShadowStatus } from '../monitor/frames';
import type { PollStats, RpmSample, SpeedSample } from '../obd/samples';
import type { AdapterCapabilities, VehicleReading } from '../obd/vehicleInit';

/** The car key of a car of which nothing is known. */
export const UNKNOWN_CAR = 'unknown-car';

/** The key of a car without its VIN. Cars of another build get another one: what one car taught is wrong for the next. */
export function unnamedCar({ build }: Pick<VehicleReading, 'build'>): string {
  return [UNKNOWN_CAR, ...(build ?? [])].join(' ');
}

export type LinkState =
  | 'idle'
  | 'connecting'
  /** The adapter is being verified. */
  | 'probing'
  /** The car is being set up: protocol, supported data, VIN. */
  | 'initializing'
  | 'polling'
  /** The adapter answers, but the car does not or its ignition is off. */
  | 'standby'
  | 'reconnecting'
  | 'error';

export type LinkErrorCode =
  | 'device-not-found'
  | 'bluetooth-off'
  | 'bluetooth-unauthorized'
  | 'no-uart-service'
  | 'adapter-silent'
  | 'not-elm327'
  | 'no-speed-pid'
  | 'other';

export interface LinkError {
  code: LinkErrorCode;
  message?: string;
  /** The platform's own code, with "other" only. */
  nativeCode?: string;
}

export interface LinkDevice extends RankResult {
  id: string;
  transport: string;
  name: string | null;
  /** dBm; absent when no scan heard the device. */
  rssi?: number;
  /** 0 when no scan heard the device. */
  lastSeenUs: number;
}

export interface AdapterInfo {
  deviceId: string;
  transport: string;
  name: string | null;
  elmVersion: string | null;
  description: string | null;
  /** The STN chip and its firmware; null for other chips. */
  chip: string | null;
  suspectedClone: boolean;
  batteryV: number | null;
  capabilities: AdapterCapabilities;
  /** Never stored. */
  connected?: ConnectResult;
}

export interface VehicleInfo extends VehicleReading {
  /** "remembered": taken from the last car seen on this protocol. Absent while reading the VIN goes on. */
  vinSource?: 'read' | 'remembered' | 'missing';
}

/** Everything the link knows, replaced whole on every change. */
export interface LinkSnapshot {
  link: LinkState;
  error: LinkError | null;
  devices: LinkDevice[];
  discovering: boolean;
  /** Together with `link` this says what is connected; `adapter` and `vehicle` outlive a disconnect. */
  activeDeviceId: string | null;
  adapter: AdapterInfo | null;
  vehicle: VehicleInfo | null;
  protocolSearch: boolean;
  /** UTC milliseconds since which the link has been trying to reach a car. */
  tryingSinceMs: number | null;
  engine: EngineState;
  lastSpeed: SpeedSample | null;
  lastRpm: RpmSample | null;
  stats: PollStats | null;
  speedFromCan: boolean;
  canShadow: CanShadowStatus | null;
  /** Why the CAN bus is not listened to on this connection. */
  canOff: 'adapter' | 'car' | 'firmware' | null;
}

/** The speed alone will do: many old vans never tell their VIN. */
export function isCarReached({
  link,
  vehicle,
  lastSpeed,
}: Pick<LinkSnapshot, 'link' | 'vehicle' | 'lastSpeed'>): boolean {
  return link === 'polling' && (lastSpeed !== null || !!vehicle?.vin);
}

/** The adapter in use belongs to the developer tools. */
export function isEmulated({ activeDeviceId }: Pick<LinkSnapshot, 'activeDeviceId'>): boolean {
  return activeDeviceId?.startsWith('emulator:') ?? false;
}

/** One entry of the link's history. */
export interface LinkEvent {
  type: string;
  tUs: number;
  /** Fit for crash reports: of adapter text, which can hold the VIN in hex, only the lines' lengths. */
  detail?: string;
  /** The detail with the adapter's text in full, where they differ: for the trip log alone. */
  fullDetail?: string;
}
