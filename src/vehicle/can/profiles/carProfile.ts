import type { Gear } from './mapping';

/** Reads one quantity out of the frames of one CAN id. `length`: the valid bytes of the data. */
export interface Reader<T> {
  id: number;
  read(data: ArrayLike<number>, length?: number): T;
}

export interface WheelReader extends Reader<number> {
  /** −1 while the wheel rolls backwards, else 1; perhaps in another message. */
  dir?: Reader<1 | -1>;
}

export interface GearReading {
  /** Not a number when the frame is too short. */
  raw: number;
  gear: Gear | null;
}

/** Front left, front right, rear left, rear right. */
export type FourWheels<T> = [T, T, T, T];

/**
 * How to read one car's CAN bus. Numbers that cannot be read are NaN. Where a quantity has several readers, the first
 * is preferred.
 */
export interface CanProfile {
  /** Make, mapping and DBC file joined by "/", or the key of a discovered speed message. */
  key: string;
  make: string;
  mapping: string;
  dbc: string;
  dbcOnly: boolean;
  /** m/s. Absent unless all four wheels can be read. */
  wheels?: FourWheels<WheelReader>;
  /** m/s. */
  speed: Reader<number>[];
  gear: Reader<GearReading>[];
  steer: Reader<number>[];
  /** Null when the frame is too short. */
  brake: Reader<boolean | null>[];
  /** rad/s. */
  yaw: Reader<number>[];
  /** Every message that a reader needs, by CAN id. */
  ids: Map<number, { msg: string; size: number }>;
  /** The ids of the wheels and then of the vehicle speed, each once. */
  speedIds: number[];
}

/** The ids that navigation needs: the wheels' (or the vehicle speed's) and the gear's. */
export function navigationIds({ wheels, speedIds, gear }: CanProfile): number[] {
  const speed = wheels ? wheels.flatMap(({ id, dir }) => (dir ? [id, dir.id] : [id])) : speedIds;
  return [...new Set([...speed, ...gear.map(({ id }) => id)])];
}
