import { expect, test } from 'vitest';
import { Rng } from '../../nav/mapmatch/particles/rng';
import { Elm327Emulator } from './adapter';
import {
  CLONE_PROFILE,
  GENUINE_PROFILE,
  KLINE_PROFILE,
  STN_PROFILE,
  VLINKER_PROFILE,
} from './emulatorProfiles';
import { createLinkRig } from './linkRig';
import { MAZDA_BROADCAST } from './mazdaFrames';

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
      await time.run(PAUSES_MS[random.index(PAUSES_MS.length)] * random.uniform());
    }

    for (const adapter of adapters) adapter.setVehicle({ ignition: true });
    // By then an adapter that was silent when it was tapped has been told as an error.
    await time.run(15_000);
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
}, 30_000);
