/*
 * Runs the poller against an emulated adapter in simulated time and checks which commands go out,
 * when, and what the hooks are told. startPoller joins adapter, session, state machine and poller,
 * and records commands and requests for a new set-up. A test then changes the car or the adapter,
 * lets time run and looks at the records. The state machine needs repeated readings or lasting
 * silence before it changes, so time has to pass between a change and its measurement. The last
 * two tests need none of this and pass records and numbers in directly.
 */
import { expect, test, vi } from 'vitest';
import { Elm327Emulator } from '../../devtools/emulator/adapter';
import type { EmulatorProfile } from '../../devtools/emulator/emulatorProfiles';
import type { ExchangeRecord } from '../elm/exchange';
import { Elm327Session } from '../elm/session';
import { SimulatedTime } from '../virtualClock';
import { EngineStateMachine } from './engineState';
import { interpretPoll, ObdPoller, type PollerConfig, type PollerHooks } from './poller';
import { PollStatsTracker } from './pollStats';

async function startPoller(
  config: Partial<PollerConfig> = {},
  profile: Partial<EmulatorProfile> = {},
  hooks: Partial<PollerHooks> = {},
) {
  const time = new SimulatedTime(0);
  const adapter = new Elm327Emulator(time, { multiResponseWaitMs: 0, obdLatencyMs: 20, ...profile });
  void adapter.connect();
  await time.run(50);
  const session = new Elm327Session(adapter, time);
  // The send needs the clock to move, so both run side by side; awaiting the send alone would
  // never end.
  await Promise.all([session.send('ATSP6'), time.run(300)]);
  const sent: { command: string; ms: number }[] = [];
  session.exchanges.on(({ command, txUs }) => sent.push({ command, ms: txUs / 1000 }));
  const reinits: string[] = [];
  const engine = new EngineStateMachine(() => {});
  const poller = new ObdPoller(
    session,
    time,
    engine,
    { maxSpeedHz: 2, ...config },
    {
      onSpeed: () => {},
      onRpm: () => {},
      onBattery: () => {},
      onNeedsReinit: reason => reinits.push(reason),
      ...hooks,
    },
  );
  poller.start();
  /** How often a command went out per second. */
  const perSecond = async (command: string, seconds = 30) => {
    // Only commands of the coming stretch count. Each call moves the shared clock, so calls must
    // follow one another.
    sent.length = 0;
    await time.run(seconds * 1000);
    return sent.filter(entry => entry.command === command).length / seconds;
  };
  return { time, adapter, session, poller, engine, sent, reinits, perSecond };
}

test('asks as often as the engine state calls for', async () => {
  const { adapter, engine, sent, perSecond, time } = await startPoller();
  await time.run(100);
  // The rpm poll is due at the start and no speed has been asked yet, so both go out at once; the
  // next of either is not due within these 100 ms.
  expect(sent.map(({ command }) => command)).toEqual(['010C', '010D']);
  adapter.setVehicle({ speedKph: 30 });
  await time.run(10_000);
  expect(engine.state).toBe('engine-running');
  expect([await perSecond('010D'), await perSecond('010C'), await perSecond('ATRV', 60)]).toEqual([
    expect.closeTo(2, 1),
    0.2,
    2 / 60,
  ]);
  adapter.setVehicle({ speedKph: 0, rpm: 0 });
  // Two readings below the limit are needed, and with a running engine they come 5 s apart.
  await time.run(15_000);
  expect(engine.state).toBe('engine-off');
  expect([await perSecond('010D'), await perSecond('010C')]).toEqual([
    expect.closeTo(1, 1),
    expect.closeTo(0.5, 1),
  ]);
  adapter.setVehicle({ ignition: false });
  // The car was last seen standing, so ten seconds of silence are enough for ignition-off, where
  // speed is no longer asked.
  await time.run(20_000);
  expect([await perSecond('010D'), await perSecond('010C')]).toEqual([0, expect.closeTo(0.2, 1)]);
});

test('speed polls leave at even intervals, however long the adapter takes to get free', async () => {
  const { adapter, session, sent, time } = await startPoller({
    rpmPeriodRunningMs: 1e9,
    batteryPeriodMs: 1e9,
  });
  adapter.setVehicle({ speedKph: 30 });
  // Each poll finds the adapter busy for 100 ms.
  let stopped = true;
  session.setIdleMonitor({
    get running() {
      return !stopped;
    },
    wanted: () => true,
    async start() {
      stopped = false;
    },
    async stop() {
      await time.sleep(100);
      stopped = true;
    },
  });
  // The lead closes a fifth of its error with each poll, so it has long settled near 100 ms when
  // the last 20 polls are compared.
  await time.run(40_000);
  const times = sent.filter(({ command }) => command === '010D').map(({ ms }) => ms);
  // The first entry has no predecessor and gets the ideal gap of 500 ms.
  const gaps = times.slice(-20).map((ms, i, all) => (i ? ms - all[i - 1] : 500));
  expect(Math.max(...gaps.map(gap => Math.abs(gap - 500)))).toBeLessThan(5);
});

test('asks for a new set-up when the adapter stays silent or forgets the command', async () => {
  const { adapter, reinits, time } = await startPoller();
  await time.run(10_000);
  adapter.freeze();
  // Each poll waits out its 1000 ms timeout. Three of them make one report and the count starts
  // anew, so a second report does not fit into 5 s.
  await time.run(5000);
  expect(reinits).toEqual(['adapter stopped answering']);
  adapter.powerOn();
  adapter.profile.isElm = true;
  reinits.length = 0;
  // A rejected exchange ends the polling loop, which is why the failure is reported just once.
  vi.spyOn(adapter, 'exchange').mockRejectedValue(new Error('broken'));
  await time.run(5000);
  expect(reinits).toEqual(['poller failed: Error: broken']);
});

test('an ECU that does not know the speed yet tells none', async () => {
  const speeds = new Set<number>();
  const { adapter, time } = await startPoller({}, {}, { onSpeed: ({ raw }) => speeds.add(raw) });
  for (const speedKph of [255, 30, 255, 254]) {
    adapter.setVehicle({ speedKph });
    await time.run(5000);
  }
  // 255 means unknown and yields no sample, while 254 is still a speed.
  expect([...speeds]).toEqual([30, 254]);
});

test('sends nothing while something else carries the speed, and ends at once', async () => {
  let paused = false;
  const { poller, perSecond, time } = await startPoller({}, {}, { paused: () => paused });
  // As long as the engine has not been seen running, some questions go out in spite of a pause;
  // this gives the poller time to settle that.
  await time.run(10_000);
  paused = true;
  await time.run(1000);
  expect([await perSecond('010D'), await perSecond('010C')]).toEqual([0, 0]);
  expect(poller.stats.snapshot(time.nowUs()).speedHz).toBe(0);
  const startUs = time.nowUs();
  // Stopping must cut the pause's sleep short, as the clock is not moved on here.
  await Promise.all([poller.stop(), time.run(0)]);
  expect(time.nowUs()).toBe(startUs);
});

test.each([
  ['010D1', ['410D3C'], { pid: 0x0d, status: 'ok', value: 60 / 3.6 }],
  ['01 0C', ['7E804410C0C80'], { pid: 0x0c, status: 'ok', value: 800, ecu: 0x7e8 }],
  ['0100', ['4100BE1FA813'], { pid: 0, status: 'ok', value: Number.NaN }],
  ['010D', ['410C0C80'], { pid: 0x0d, status: 'parse-error', bytes: null }],
  ['ATRV', ['12.6V'], null],
  ['0105', ['410550'], null],
])('reads the poll %s', (command, lines, reading) => {
  // Only command, lines and status matter to the reading; 0C80 is 3200 quarter turns, hence 800
  // rpm.
  const record: ExchangeRecord = { command, lines, status: 'ok', raw: '', txUs: 0, rxUs: 0 };
  if (reading) expect(interpretPoll(record)).toMatchObject(reading);
  else expect(interpretPoll(record)).toBeNull();
});

test('tells rate, latency and recent errors', () => {
  const stats = new PollStatsTracker(2);
  expect(stats.snapshot(0)).toMatchObject({ speedHz: 0, latencyP50Ms: 0, latencyP95Ms: 0 });
  // Half the latencies are 10 ms and half 20 ms, so index 30 of the sorted 60 is the first 20.
  // Poll 50 fails at 25 s.
  for (let i = 0; i < 60; i++) stats.onSpeedPoll(i * 500_000, (i % 2 ? 20 : 10) * 1000, i !== 50);
  expect(stats.snapshot(30_000_000)).toEqual({
    speedHz: expect.closeTo(2),
    latencyP50Ms: 20,
    latencyP95Ms: 20,
    errorsLastMinute: 1,
    speedCapHz: 2,
  });
  // The error is 61 s old by now and drops out.
  expect(stats.snapshot(86_000_000).errorsLastMinute).toBe(0);
});
