/*
 * Simulates a drive with satellite trouble and replays it in the rig's time through the navigator
 * service, which gets car data from an emulated adapter and the rest from a phone's sensors. Each
 * slice of the replay sets the car's state, lets the time run, hands over the fixes and motion
 * that fell due, and then looks at the dot and the puck. Both are measured against the simulated
 * truth, so the clocks of drive and rig must be aligned before the first slice.
 */
import { Elm327Emulator } from '../../../devtools/emulator/adapter';
import { STN_PROFILE } from '../../../devtools/emulator/emulatorProfiles';
import { createLinkRig } from '../../../devtools/emulator/linkRig';
import type { LatLon } from '../../../nav/geo/frame';
import { haversineM } from '../../../nav/geo/geodesy';
import type { TiledRoadGraph } from '../../../nav/mapmatch/graph/roadGraph';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import {
  type Drive,
  type Interference,
  simulateDrive,
  truePoseAt,
  wander,
} from '../../../nav/mapmatch/sim/drive';
import type { GnssFix, SensorCaptureEvents } from '../../../platform/modules/sensorCaptureTypes';
import { CalibrationStore } from '../calibrationStore';
import { NavigatorService } from '../navigatorService';
import { PuckFeeder } from '../puck/puckFeeder';
import type { NavigatorServiceDeps } from '../service/deps';
import { asInTheApp } from './asInTheApp';

const SLICE_MS = 100;
/**
 * Must stay longer than the ordinary stops of 20 s, because longestStop finds the garage by its
 * length alone.
 */
const GARAGE_S = 300;
const STOP_EVERY_M = 900;

export interface Trip extends Drive {
  /** When the satellites told the truth again, in seconds of the drive. */
  returnsS: number[];
  /** The engine is off. */
  garage: { fromS: number; toS: number };
}

/** A drive with everything that goes wrong on a bad day: jamming, spoofing, a tunnel, and a stop in a garage. */
export function badDay(graph: TiledRoadGraph, lengthM: number, seed: number): Trip {
  const route = wander(graph, { lengthM, random: new Rng(seed), e: 0, n: 0 });
  const legs = [{ toM: 0, thenStandS: 10 }];
  const garageM = 0.7 * lengthM;
  for (let toM = STOP_EVERY_M; toM < lengthM - 100; toM += STOP_EVERY_M) {
    // The garage is the last stop at or before 70 % of the way. With 6000 m that mark is 4200 m,
    // so the stop at 3600 m is chosen, as the next one at 4500 m lies beyond it.
    const isGarage = toM <= garageM && toM + STOP_EVERY_M > garageM;
    legs.push({ toM, thenStandS: isGarage ? GARAGE_S : 20 });
  }
  // This first run has no interference and only tells when the car stands where. The second run
  // needs the same route, seed and legs, or the windows below would not fit it.
  const { truth } = simulateDrive(graph, route, { seed, legs });
  const lastS = truth.e.length / 100;
  const garage = longestStop(truth.speedMps);
  // Shares count from the start to the garage, not over the whole drive: a garage reached at 600 s
  // puts the first jamming at 180 to 270 s.
  const at = (share: number) => Math.round(share * garage.fromS);
  const interference: Interference[] = [
    { kind: 'jammed', fromS: at(0.3), toS: at(0.45) },
    { kind: 'spoofed', fromS: at(0.6), toS: at(0.75), to: { lat: 55.97, lon: 37.41 } },
    { kind: 'jammed', fromS: at(0.9), toS: at(0.9) + 40 },
    { kind: 'jammed', fromS: garage.fromS - 10, toS: garage.toS + 10 },
  ];
  const drive = simulateDrive(graph, route, { seed, legs, satellites: { interference } });
  // A return in the last 60 s is left out, since too little of the drive remains to see trust come
  // back.
  const returnsS = interference.map(({ toS }) => toS).filter(toS => toS < lastS - 60);
  return { ...drive, garage, returnsS };
}

export interface Outcome {
  /** Each second: how far the published dot, and the puck on the map, were from the car. */
  dotM: number[];
  /**
   * Grows together with dotM, so equal indices belong to the same second.
   */
  puckM: number[];
  /** How long after each return of the satellites they were trusted again. */
  trustedAfterS: number[];
  notes: string[];
}

/** How the phone's sensors get what the drive says into the service. */
export interface PhoneSensors {
  sensors: NavigatorServiceDeps['sensors'];
  fix(fix: GnssFix): void;
  /**
   * Called once per slice, also when no motion fell due.
   */
  motion(batch: SensorCaptureEvents['onImuBatch']): void;
}

/** Drives with an emulated adapter and a phone, and watches the puck. */
export async function followTrip(
  { inputs, truth, returnsS, garage }: Trip,
  phone: PhoneSensors,
  options: Partial<NavigatorServiceDeps>,
): Promise<Outcome> {
  // Set by the factory below, so it can be used only after the rig has built an adapter. If the
  // factory runs again, the loop steers the newest one.
  let adapter!: Elm327Emulator;
  const { link, time, store, reach } = createLinkRig(
    [{ id: 'test', transport: 'ble', name: 'OBD' }],
    (_, linkTime) => {
      adapter = new Elm327Emulator(linkTime, STN_PROFILE);
      return adapter;
    },
  );
  const outcome: Outcome = { dotM: [], puckM: [], trustedAfterS: [], notes: [] };
  const service = new NavigatorService({
    sensors: phone.sensors,
    link,
    nowUs: time.nowUs,
    nowMs: time.nowMs,
    every: time.every,
    calibration: new CalibrationStore(store, { model: 'test', os: 'android 15' }),
    note: text => outcome.notes.push(text),
    ...options,
  });
  asInTheApp(service);
  const feeder = new PuckFeeder({ position: service, nowMs: () => time.nowUs() / 1000 });
  feeder.start();
  let puck: (LatLon & { atUs: number }) | null = null;
  const view = {
    feedUserLocation(lat: number, lon: number, _c: number, _s: number, _a: number, leadMs: number) {
      // The feeder hands over a place meant for leadMs from now, so that moment is kept and the
      // puck is later compared with the car's place then.
      puck = { lat, lon, atUs: time.nowUs() + 1000 * leadMs };
    },
  };
  feeder.register(view, { active: () => true, hidden: () => false });

  void link.connect('test');
  await reach('polling');
  await service.start();
  // Connecting has already used up some of the rig's time. A drive that starts at 1 s while the
  // rig stands at 3 s is shifted by 2 s, and trueAt takes the shift off again.
  const shiftUs = time.nowUs() - truth.startUs;
  const trueAt = (tUs: number) => truePoseAt(truth, tUs - shiftUs);
  // A copy, because the loop removes entries and the trip belongs to the caller.
  const waiting = [...returnsS];
  let next = 0;
  for (let slice = 1; next < inputs.length; slice++) {
    const atS = (slice * SLICE_MS) / 1000;
    // The ignition goes off 20 s after the car stops and on again 20 s before it leaves: a garage
    // from 600 to 900 s is dark between 620 and 880 s.
    const isOff = atS > garage.fromS + 20 && atS < garage.toS - 20;
    const speedKph = Math.abs(trueAt(time.nowUs()).speedMps) * 3.6;
    // Set before the time runs, so that the adapter answers with this state during the slice.
    adapter.setVehicle(
      isOff ? { ignition: false, rpm: 0, speedKph: 0 } : { ignition: true, rpm: 1800, speedKph },
    );
    await time.run(SLICE_MS);
    const motion: number[] = [];
    // Inputs are handed over at the end of their slice, up to 100 ms late, but keep their own
    // shifted times.
    for (; next < inputs.length && inputs[next].tUs + shiftUs <= time.nowUs(); next++) {
      const input = inputs[next];
      const tUs = input.tUs + shiftUs;
      if ('imu' in input) {
        const { gyro, userAccel, gravity } = input.imu;
        motion.push(tUs, ...gyro, ...userAccel, ...gravity, 1, 0, 0, 0);
      } else if ('fix' in input) {
        const {
          lat,
          lon,
          hAccM: hAcc,
          speedMps: speed,
          speedAccMps: speedAcc,
          courseRad,
          courseAccRad,
        } = input.fix;
        const utcUs = 1000 * time.nowMs();
        phone.fix({
          tUs,
          utcUs,
          deliveryDelayUs: 0,
          lat,
          lon,
          hAcc,
          speed,
          speedAcc,
          courseRad,
          courseAccRad,
        });
      }
    }
    phone.motion({ motion, gyro: [], accel: [] });
    const dot = service.getSnapshot();
    if (!dot || !puck) continue;
    // Only the oldest open return is looked at, so returnsS must ascend. A return at 270 s that is
    // first seen trusted at 273.4 s counts as 3.4 s.
    if (waiting.length > 0 && atS >= waiting[0] && dot.trust === 'TRUSTED') {
      outcome.trustedAfterS.push(atS - waiting.shift()!);
    }
    if (slice % 10 !== 0) continue;
    outcome.dotM.push(haversineM(dot, trueAt(time.nowUs())));
    // The cast is needed because the compiler does not see the assignment inside the view's
    // callback.
    const { atUs } = puck as { atUs: number };
    outcome.puckM.push(haversineM(puck, trueAt(atUs)));
  }
  service.stop();
  return outcome;
}

/**
 * Takes an existing value without interpolating: of ten values, share 0.9 gives index 8, the ninth
 * smallest. Needs at least one value and leaves the caller's list unsorted.
 */
export function quantile(values: readonly number[], share: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(share * (values.length - 1))];
}

/**
 * Finds the longest run of samples with a speed of exactly zero, at 100 samples a second; of
 * equally long runs the first wins. Zeros from sample 200 to 500 give 2 s to 5 s, and a drive
 * without a stop gives 0 to 0.
 */
function longestStop(speedMps: Float64Array): { fromS: number; toS: number } {
  let longest = { fromS: 0, toS: 0 };
  let from = 0;
  speedMps.forEach((speed, i) => {
    // A moving sample puts the possible start of a stop just behind itself.
    if (speed !== 0) from = i + 1;
    else if (i - from > 100 * (longest.toS - longest.fromS)) longest = { fromS: from / 100, toS: i / 100 };
  });
  return longest;
}
