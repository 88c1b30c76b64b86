import { Elm327Emulator } from '../../../devtools/emulator/adapter';
import { type DriveProfile, profileAt } from '../../../devtools/emulator/driveProfile';
import {
  type BroadcastMessage,
  type EmulatorProfile,
  STN_PROFILE,
} from '../../../devtools/emulator/emulatorProfiles';
import { createLinkRig } from '../../../devtools/emulator/linkRig';
import { wheelSpeeds } from '../../../devtools/emulator/mazdaFrames';
import { Emitter } from '../../../platform/emitter';
import type { SpeedSample } from '../../obd/samples';
import type { ImuBatch } from '../../sensors/sensorRecords';
import { CanWheelSpeed } from '../canWheelSpeed';
import type { ReportAttributes } from '../carReports';

/** Two minutes through a town: a stop, a main road with a bend, and a block with corners both ways. */
const LOOP_S = 120;
const SPEED_KPH: DriveProfile = [
  [0, 0],
  [18, 0],
  [38, 60],
  [58, 60],
  [66, 30],
  [90, 30],
  [98, 50],
  [108, 50],
  [118, 0],
  [120, 0],
];
/** Positive to the left. */
const YAW_RADPS: DriveProfile = [
  [42, 0],
  [44, 0.1],
  [50, 0.1],
  [52, 0],
  [68, 0],
  [69, -0.25],
  [76, -0.25],
  [77, 0],
  [80, 0],
  [81, 0.25],
  [86, 0.25],
  [87, 0],
];

export interface Motion {
  speedKph: number;
  yawRad: number;
  /** km/h: front left, front right, rear left, rear right. */
  wheels: [number, number, number, number];
}

/** A message on the car's bus, with its bytes for the car's motion and the time. */
export interface CarMessage extends Pick<BroadcastMessage, 'id' | 'periodMs'> {
  data(motion: Motion, tS: number): number[];
}

/** The car's network needs this long to tell what the wheels do. */
const BUS_LAG_S = 0.1;
const STEP_MS = 100;
const MOTION_MS = 10;

/** A car that drives round the town with an STN adapter and a phone in it, on simulated time. */
export async function driveCar(
  vin: string,
  messages: CarMessage[],
  memory = new Map<string, string>(),
  quirks: Partial<EmulatorProfile> = {},
) {
  let adapter!: Elm327Emulator;
  const broadcast = messages.map(({ id, periodMs }) => ({ id, periodMs, data: [] }));
  const rig = createLinkRig(
    [{ id: 'obd', transport: 'ble', name: 'OBD' }],
    (_, time) => {
      adapter = new Elm327Emulator(time, { ...STN_PROFILE, ...quirks, vin, broadcast });
      adapter.setBroadcastSource(id => {
        const tS = time.nowUs() / 1e6;
        return messages.find(message => message.id === id)!.data(motionAt(tS - BUS_LAG_S), tS);
      });
      return adapter;
    },
    memory,
  );
  const { link, time, store } = rig;
  const imu = new Emitter<[ImuBatch]>();
  const notes: string[] = [];
  const reports: ReportAttributes[] = [];
  const speeds: SpeedSample[] = [];
  link.onSpeed(sample => speeds.push(sample));
  const can = new CanWheelSpeed({
    link,
    sensors: { imu },
    nowUs: time.nowUs,
    store,
    reports: {
      on: () => true,
      adapterModel: () => 'stn',
      scope: () => 'stn|dev',
      send: (_, attributes) => reports.push(attributes),
    },
    note: text => notes.push(text),
  });
  time.every(STEP_MS, () => {
    const nowUs = time.nowUs();
    const { speedKph } = motionAt(nowUs / 1e6);
    if (adapter?.vehicle.ignition) adapter.setVehicle({ speedKph, rpm: 800 + 25 * speedKph });
    imu.emit(motionBatch(nowUs));
  });

  can.start();
  void link.connect('obd');
  await rig.reach('polling');
  return {
    ...rig,
    adapter,
    can,
    speeds,
    reports,
    /** The notes since the last call. */
    noted: () => notes.splice(0),
    /** From now on the car's bus is silent. */
    silence: () => broadcast.splice(0),
    loops: (count: number) => time.run(count * LOOP_S * 1000),
    /** How the car was read for so many seconds: how far its speed was off, and its wheels. */
    async watch(seconds: number) {
      const seen = { worstKph: 0, wheelSamples: 0 };
      const check = (what: number, tUs: number, kph: number) => {
        const motion = motionAt(tUs / 1e6 - BUS_LAG_S);
        const off = Math.abs(kph - [motion.speedKph, ...motion.wheels][what]);
        seen.worstKph = Math.max(seen.worstKph, off);
      };
      const offs = [
        link.onSpeed(({ tUs, raw }) => check(0, tUs, raw)),
        can.feed.onSample(({ tUs, wheelsMps }) => {
          seen.wheelSamples++;
          for (const [wheel, mps] of wheelsMps.entries()) check(wheel + 1, tUs, mps * 3.6);
        }),
      ];
      await time.run(seconds * 1000);
      for (const off of offs) off();
      return seen;
    },
    /** Ignition off for a while, wherever the car is. */
    async park() {
      adapter.setVehicle({ ignition: false, speedKph: 0, rpm: 0 });
      await time.run(180_000);
      adapter.setVehicle({ ignition: true });
    },
    /** The car leaves two polls unanswered: with a third the link would start anew. */
    async missPolls() {
      const { obdLatencyMs } = adapter.profile;
      adapter.profile.obdLatencyMs = 5000;
      await time.run(1900);
      adapter.profile.obdLatencyMs = obdLatencyMs;
      await time.run(3000);
    },
  };
}

export function motionAt(tS: number): Motion {
  const loopS = ((tS % LOOP_S) + LOOP_S) % LOOP_S;
  const speedKph = profileAt(SPEED_KPH, loopS);
  const yawRad = profileAt(YAW_RADPS, loopS);
  return { speedKph, yawRad, wheels: wheelSpeeds(speedKph, yawRad) };
}

function motionBatch(endUs: number): ImuBatch {
  const motion = Array.from({ length: STEP_MS / MOTION_MS }, (_, i) => {
    const timestampUs = endUs - STEP_MS * 1000 + (i + 1) * MOTION_MS * 1000;
    const { yawRad } = motionAt(timestampUs / 1e6);
    return {
      timestampUs,
      gyro: [0, 0, yawRad] as [number, number, number],
      userAccel: [0, 0, 0] as [number, number, number],
      gravity: [0, 0, -9.81] as [number, number, number],
      attitude: [1, 0, 0, 0] as [number, number, number, number],
    };
  });
  return { motion, gyro: [], accel: [] };
}
