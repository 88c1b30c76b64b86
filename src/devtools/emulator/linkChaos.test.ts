/*
 * Runs the link against emulated adapters through random trouble on simulated time. The first test
 * strikes from outside with lost links, resets and user actions, the second garbles the adapter's
 * own replies, and the third delays them by radio. The first two then leave a quiet spell in which
 * the link has to get back to polling. All chance comes from an `Rng` seeded by the loop counter,
 * which also picks the profile, so a seed repeats its run.
 */
import { expect, test } from 'vitest';
import { Rng } from '../../nav/mapmatch/particles/rng';
import type { TransportReply } from '../../vehicle/adapters/linkTransport';
import { Elm327Emulator } from './adapter';
import { factorySettings } from './adapterSettings';
import {
  CLONE_PROFILE,
  GENUINE_PROFILE,
  KLINE_PROFILE,
  STN_PROFILE,
  VLINKER_PROFILE,
} from './emulatorProfiles';
import { createLinkRig } from './linkRig';
import { MAZDA_BROADCAST } from './mazdaFrames';
import { RadioAdapter } from './radioAdapter';

const PROFILES = [
  GENUINE_PROFILE,
  CLONE_PROFILE,
  { ...STN_PROFILE, broadcast: MAZDA_BROADCAST },
  { ...VLINKER_PROFILE, broadcast: MAZDA_BROADCAST },
  KLINE_PROFILE,
];
const CAN_IDS = MAZDA_BROADCAST.map(({ id }) => id);
const PAUSES_MS = [0, 5, 50, 300, 2000, 10_000, 40_000];

test('whatever happens to the link, in the end it drives on', async () => {
  for (let seed = 1; seed <= 30; seed++) {
    const random = new Rng(seed);
    const profile = PROFILES[seed % PROFILES.length];
    const adapters: Elm327Emulator[] = [];
    const devices = ['A', 'B'].map(id => ({ id, transport: 'ble', name: `OBD ${id}` }));
    const { link, time, told } = createLinkRig(devices, (_, clock) => {
      const adapter = new Elm327Emulator(clock, profile);
      adapter.setVehicle({ rpm: 1800, speedKph: 50 });
      adapters.push(adapter);
      return adapter;
    });

    const happenings: Record<string, (adapter: Elm327Emulator) => unknown> = {
      'link lost': adapter => adapter.dropLink(),
      frozen: adapter => adapter.freeze(),
      'stop ignored': adapter => adapter.ignoreNextStop(),
      'reply late': adapter => adapter.desyncOnce(),
      // Sent straight to the adapter, past the link, which has to notice by itself that its
      // settings are gone.
      reset: adapter => adapter.exchange('ATZ', 1000),
      'ignition off': adapter => adapter.setVehicle({ ignition: false }),
      'ignition on': adapter => adapter.setVehicle({ ignition: true }),
      'connect A': () => link.connect('A'),
      'connect B': () => link.connect('B'),
      'auto-connect': () => link.autoConnect(),
      disconnect: () => link.disconnect(),
      'hear CAN': () => link.setCanShadow(CAN_IDS),
      'hear less CAN': () => link.setCanShadow(CAN_IDS.slice(1)),
      'hear no CAN': () => link.setCanShadow(null),
      survey: () => link.monitorCan({ ids: null, durationMs: 500 }),
    };
    const story: string[] = [];
    void link.connect('A');
    await time.run(9000 * random.uniform());
    for (let i = 0; i < 12; i++) {
      const what = Object.keys(happenings)[random.index(Object.keys(happenings).length)];
      story.push(`${Math.round(time.nowUs() / 1000)} ms ${what}`);
      // A command may well be refused at a bad moment.
      Promise.resolve(happenings[what](adapters.at(-1)!)).catch(() => {});
      // The happening is not awaited, so the next one can strike while it is still under way; a
      // pause of 0 puts both at the same moment.
      await time.run(PAUSES_MS[random.index(PAUSES_MS.length)] * random.uniform());
    }

    // The last happening may have left the ignition off, and then no engine could be found
    // running.
    for (const adapter of adapters) adapter.setVehicle({ ignition: true });
    // By then an adapter that was silent when it was tapped has been told as an error.
    await time.run(15_000);
    // After a disconnect or an error the user has to tap again. From any other state the link must
    // recover without help.
    if (['idle', 'error'].includes(link.getSnapshot().link)) void link.connect('A');
    await time.run(180_000);
    const end = link.getSnapshot();
    expect({
      seed,
      story,
      end,
      stray: told().filter(event => event.startsWith('unsolicited')),
    }).toMatchObject({
      end: {
        link: 'polling',
        error: null,
        engine: 'engine-running',
        protocolSearch: false,
        lastSpeed: { raw: 50 },
        vehicle: { vin: profile.vin },
      },
      stray: [],
    });
  }
});

const NOTICES = ['STOPPED', 'BUFFER FULL', 'UNABLE TO CONNECT', 'CAN ERROR', 'LV RESET', 'NO DATA', '?'];

/** Whatever it is asked, now and then it drops the link, hangs, loses its settings or garbles the answer. */
class FaultyAdapter extends Elm327Emulator {
  random = new Rng(0);
  faultShare = 0;

  /**
   * Faults 0 to 2 strike before the command is passed on, so it already meets the lost link, the
   * hang or the factory settings. Faults 3 to 6 change a reply that did come; one that timed out
   * is returned as it is.
   */
  override async exchange(command: string, timeoutMs: number): Promise<TransportReply> {
    const { random } = this;
    const fault = random.uniform() < this.faultShare ? random.index(7) : null;
    if (fault === 0) this.dropLink();
    if (fault === 1) this.freeze();
    // Written into the existing object, because `EmulatedCar` keeps a reference to the settings it
    // was given.
    if (fault === 2) Object.assign(this.settings, factorySettings());
    const reply = await super.exchange(command, timeoutMs);
    if (reply.status === 'timeout') return reply;
    const cut = random.index(reply.raw.length);
    if (fault === 3) return { ...reply, raw: `${NOTICES[random.index(NOTICES.length)]}\r\r>` };
    if (fault === 4) return { ...reply, raw: reply.raw.slice(cut) };
    // One lost character can leave a plausible answer: 410D32 tells 50 km/h, but without its last
    // digit 410D3 could pass for 3.
    if (fault === 5) return { ...reply, raw: reply.raw.slice(0, cut) + reply.raw.slice(cut + 1) };
    if (fault !== 6) return reply;
    // The answer is complete but for its prompt, and is handed over as a timeout after a further
    // `timeoutMs`.
    await this.clock.sleep(timeoutMs);
    return { ...reply, raw: reply.raw.replace('>', ''), status: 'timeout', rxUs: this.clock.nowUs() };
  }
}

test('whatever the adapter does, no speed is wrong, and once it behaves it is polled again', async () => {
  for (let seed = 1; seed <= 30; seed++) {
    const profile = PROFILES[seed % PROFILES.length];
    const devices = [{ id: 'A', transport: 'ble', name: 'OBD' }];
    // The adapter needs the rig's clock, so it is made after the rig. This works as long as the
    // factory is not called before the next line has run.
    const { link, time, reach } = createLinkRig(devices, () => adapter);
    const adapter = new FaultyAdapter(time, profile);
    adapter.random = new Rng(seed);
    adapter.setVehicle({ rpm: 1800, speedKph: 50 });
    // The car keeps to 50 km/h, so a single misread reply in the whole run leaves a second value
    // here and fails the test.
    const speeds = new Set<number>();
    link.onSpeed(({ raw }) => speeds.add(raw));
    void link.connect('A');
    await reach('polling');
    // Faults begin only once polling is reached, so the first connect is undisturbed.
    adapter.faultShare = 0.12;
    await time.run(600_000);
    adapter.faultShare = 0;
    await time.run(120_000);
    expect({ seed, end: link.getSnapshot(), speeds: [...speeds] }).toMatchObject({
      end: { link: 'polling', engine: 'engine-running' },
      speeds: [50],
    });
  }
});

test('however the radio holds answers up, each speed belongs to its time', async () => {
  const devices = [{ id: 'A', transport: 'ble', name: 'OBD' }];
  for (let seed = 1; seed <= 20; seed++) {
    const random = new Rng(seed);
    const profile = { ...PROFILES[seed % PROFILES.length], dropFirstCommand: false };
    const { link, time, reach, told } = createLinkRig(devices, () => adapter);
    const adapter = new RadioAdapter(time, profile);
    link.setCanShadow(CAN_IDS);
    void link.connect('A');
    await reach('polling');
    /** It gains and loses up to 5 km/h a second. */
    const kphAt = (tUs: number) => 60 + 40 * Math.sin(tUs / 8e6);
    let worstKph = 0;
    let lastUs = time.nowUs();
    let longestS = 0;
    link.onSpeed(({ tUs, rxUs, raw }) => {
      // The true speed changes by up to 40 / 8 = 5 km/h a second, so a speed stamped 3 s off could
      // be wrong by nearly 15 km/h. The limit of 4 leaves room for rounding and the 100 ms steps.
      worstKph = Math.max(worstKph, Math.abs(raw - kphAt(tUs)));
      longestS = Math.max(longestS, (rxUs - lastUs) / 1e6);
      lastUs = rxUs;
    });
    for (let i = 0; i < 3000; i++) {
      adapter.setVehicle({ rpm: 1800, speedKph: kphAt(time.nowUs()) });
      await time.run(100);
      // Every 8 s answers are held for up to 3 s, so one hold is over before the next begins.
      if (i % 80 === 0) adapter.hold(3000 * random.uniform());
    }
    expect({ seed, worstKph, longestS, told: told() }).toMatchObject({
      worstKph: expect.toSatisfy(kph => kph < 4),
      longestS: expect.toSatisfy(seconds => seconds < 8),
    });
  }
});
