/*
 * Gives a test a car's bus that it plays by hand. State sits in one mutable `car` object: the test
 * writes it, while the bus and the other dependencies read it when asked and write back what the
 * service did. Frames, listening windows and speeds go out through emitters that the helper
 * functions fire. Time stands still until `wait` moves it, so the stamps on all that is sent
 * follow from the order of the test's calls.
 */
import { Emitter } from '../../../platform/emitter';
import { memoryStore } from '../../../platform/kvStore';
import type { CanSurvey } from '../../monitor/collector';
import type { CanFrame, CanWindow } from '../../monitor/frames';
import type { IdSlice } from '../../monitor/idSlice';
import type { SpeedSample } from '../../obd/samples';
import type { CarBus } from '../carBus';
import type { ReportAttributes } from '../carReports';

/** A car's bus in the hands of a test, with the rest that the services need. */
export function fakeBus(vin: string | null) {
  const frames = new Emitter<[CanFrame[]]>();
  const windows = new Emitter<[CanWindow]>();
  const speeds = new Emitter<[SpeedSample]>();
  const store = memoryStore();
  // Read through functions at the time of each call, so a changed field counts from the next call
  // on; a copy taken at the start would go stale.
  const car = {
    vin,
    isAssumed: false,
    emulated: false,
    engineRunning: true,
    moving: true,
    canListen: true,
    listened: null as number[] | null,
    trusted: true,
    pushed: [] as SpeedSample[],
    notes: [] as string[],
    reports: [] as ReportAttributes[],
    reportsOn: true,
    nowUs: 1_000_000,
    // Rejects, so a survey nobody planned doesn't pass for an empty one. A test that wants one
    // puts its own function here, and `bus.survey` picks it up.
    survey: async (_slice: IdSlice): Promise<CanSurvey> => {
      throw new Error('no survey expected');
    },
  };
  const bus: CarBus = {
    vin: () => car.vin,
    isAssumed: () => car.isAssumed,
    protocol: () => '6',
    emulated: () => car.emulated,
    engineRunning: () => car.engineRunning,
    moving: () => car.moving,
    canListen: () => car.canListen,
    capacity: () => 150,
    onFrames: listener => frames.on(listener),
    onWindow: listener => windows.on(listener),
    onSpeed: listener => speeds.on(listener),
    listened: () => car.listened,
    listen: ids => {
      car.listened = ids;
    },
    survey: slice => car.survey(slice),
    setTrusted: trusted => {
      car.trusted = trusted;
    },
    push: sample => void car.pushed.push(sample),
  };
  return {
    car,
    deps: {
      bus,
      store,
      nowUs: () => car.nowUs,
      note: (text: string) => void car.notes.push(text),
      reports: {
        on: () => car.reportsOn,
        adapterModel: () => 'stn',
        scope: () => 'stn|dev',
        send: (_: string, attributes: ReportAttributes) => void car.reports.push(attributes),
      },
    },
    /** Lets time pass. */
    wait(seconds: number) {
      // Moves the clock and sends nothing; what follows gets the new time.
      car.nowUs += seconds * 1_000_000;
    },
    hear(id: number, data: number[]) {
      frames.emit([{ id, data, rxUs: car.nowUs }]);
    },
    /** One delivery of the adapter. */
    hearAll: (delivery: CanFrame[]) => frames.emit(delivery),
    /** The end of a window of listening that lasted until now. */
    endWindow(seconds: number) {
      // The window reaches back from now and does not move the clock: at 10 s, `endWindow(4)`
      // spans 6 s to 10 s. Call `wait` first if time should pass.
      const startUs = car.nowUs - seconds * 1_000_000;
      windows.emit({
        startUs,
        endUs: car.nowUs,
        frames: 0,
        endedItself: false,
        bufferFull: 0,
        bytes: 0,
        other: 0,
        stopMs: 5,
        stopRetried: false,
        reopen: 'bare',
      });
    },
    obd(kph: number) {
      const { nowUs } = car;
      // 36 km/h goes out as 10 m/s, with `raw` left at 36.
      speeds.emit({ txUs: nowUs, rxUs: nowUs, tUs: nowUs, speedMps: kph / 3.6, raw: kph });
    },
  };
}
