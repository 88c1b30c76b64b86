/** Which messages and signals of a DBC file carry what navigation needs. */

export type Gear = 'P' | 'R' | 'N' | 'D' | 'E' | 'T' | 'S' | 'L' | 'B';
export type SpeedUnit = 'kph' | 'mph' | 'mps';

export interface Field {
  msg: string;
  sig: string;
  /** A second signal of the message whose value is added. */
  plus?: string;
  /** A signal of the message that reads 1 for a negative value. */
  signSig?: string;
  /** 1 when absent. */
  scale?: number;
}

export interface WheelField extends Field {
  /** A signal that reads `reverse` while the wheel rolls backwards. */
  dir?: { msg: string; sig: string; reverse: number };
}

/** Front left, front right, rear left, rear right. */
export const WHEELS = ['fl', 'fr', 'rl', 'rr'] as const;

export type WheelFields = Record<(typeof WHEELS)[number], WheelField> & { unit: SpeedUnit };

export interface GearField extends Field {
  /** The gear lever or the transmission's state, or a reverse lamp that is on in reverse only. */
  kind: 'selector' | 'reverseLight';
  /** Gears by raw value; without it the DBC's labels tell them. */
  values?: Record<number, Gear>;
}

export interface BrakeField extends Field {
  /** The values that mean braking. */
  on: 'nonzero' | { eq: number[] } | { ge: number };
}

/** Where a list has several fields for one quantity, the first is preferred. */
export interface Mapping {
  name: string;
  /** Names of the DBC files that it fits. */
  dbcs: string[];
  /** Taken from the DBC file alone: no car is known to have been driven by it. */
  dbcOnly?: boolean;
  wheels?: WheelFields;
  speed?: (Field & { unit: SpeedUnit })[];
  gear?: GearField[];
  steer?: Field[];
  brake?: BrakeField[];
  yaw?: (Field & { unit: 'deg/s' | 'rad/s' })[];
  /** The models that it covers, where the names don't tell. */
  note?: string;
}

export interface Make {
  make: string;
  /** What the VINs of the make begin with. */
  wmi: string[];
  mappings: Mapping[];
}
