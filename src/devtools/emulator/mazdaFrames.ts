import { DEFAULT_TRACK_M } from '../../nav/mapmatch/wheelYawCalibrator';
import { signal, writeSignal } from '../../vehicle/can/profiles/signalCodec';
import { SIGNALS } from '../../vehicle/can/profiles/signalDatabase';
import type { BroadcastMessage } from './emulatorProfiles';

/** The car whose messages the emulated one sends. */
const { msgs: MESSAGES } = SIGNALS.dbcs.mazda_2017;
const { WHEEL_SPEEDS, ENGINE_DATA, GEAR } = MESSAGES;
/** "D" */
const DRIVE_GEAR = 4;

const WHEELBASE_M = 2.7;
/** Below this a turn rate is noise and the wheels stand still together. */
const STANDING_MPS = 0.1;

export const MAZDA_BROADCAST: BroadcastMessage[] = [
  { message: WHEEL_SPEEDS, periodMs: 20 },
  { message: ENGINE_DATA, periodMs: 20 },
  { message: GEAR, periodMs: 40 },
].map(({ message: { id, size }, periodMs }) => ({ id, periodMs, data: new Array(size).fill(0) }));

export interface CarMotion {
  speedKph: number;
  /** Positive for a left turn. */
  yawRad: number;
}

/** The bytes of a message for that motion; null for an id this car does not send. */
export function mazdaFrame(id: number, { speedKph, yawRad }: CarMotion): number[] | null {
  if (id === WHEEL_SPEEDS.id) {
    const [FL, FR, RL, RR] = wheelSpeeds(speedKph, yawRad);
    return frame(WHEEL_SPEEDS, { FL, FR, RL, RR });
  }
  if (id === ENGINE_DATA.id) return frame(ENGINE_DATA, { SPEED: speedKph });
  if (id === GEAR.id) return frame(GEAR, { GEAR: DRIVE_GEAR });
  return null;
}

/** km/h of the front left, front right, rear left and rear right wheel. */
export function wheelSpeeds(speedKph: number, yawRad: number): [number, number, number, number] {
  const speedMps = speedKph / 3.6;
  const yaw = speedMps > STANDING_MPS ? yawRad : 0;
  const rearLeft = speedMps - (yaw * DEFAULT_TRACK_M) / 2;
  const rearRight = speedMps + (yaw * DEFAULT_TRACK_M) / 2;
  const frontLeft = Math.hypot(rearLeft, yaw * WHEELBASE_M);
  const frontRight = Math.hypot(rearRight, yaw * WHEELBASE_M);
  return [frontLeft * 3.6, frontRight * 3.6, rearLeft * 3.6, rearRight * 3.6];
}

function frame({ size, sigs }: (typeof MESSAGES)[string], values: Record<string, number>): number[] {
  const bytes: number[] = new Array(size).fill(0);
  for (const [name, value] of Object.entries(values)) writeSignal(signal(sigs[name]), bytes, value);
  return bytes;
}
