import { memoryStore } from '../../platform/kvStore';
import type { ScannedDevice } from '../../vehicle/adapters/discovery';
import type { LinkTransport } from '../../vehicle/adapters/linkTransport';
import type { DeviceIdentity } from '../../vehicle/link/devices';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { VehicleLinkCore } from '../../vehicle/link/vehicleLinkCore';
import type { Clock } from '../../vehicle/linkClock';
import { SimulatedTime } from '../../vehicle/virtualClock';
import { Elm327Emulator } from './adapter';
import type { EmulatorProfile } from './emulatorProfiles';

/** A vehicle link on simulated time, with a history to compare: for tests and benchmarks. */
export function createLinkRig(
  devices: Omit<ScannedDevice, 'lastSeenUs'>[],
  createTransport: (device: DeviceIdentity, time: SimulatedTime) => LinkTransport,
  entries = new Map<string, string>(),
) {
  const time = new SimulatedTime();
  /** Adapters that the driver would have to allow anew. */
  const forbidden = new Set<string>();
  const link = new VehicleLinkCore({
    clock: time,
    nowMs: time.nowMs,
    store: memoryStore(entries),
    discovery: {
      start: onDevices => onDevices(devices.map(device => ({ ...device, lastSeenUs: time.nowUs() }))),
      stop() {},
      isAllowed: id => !forbidden.has(id),
    },
    createTransport: device => createTransport(device, time),
  });
  const history: string[] = [];
  const canNotes: string[] = [];
  link.onLinkEvent(({ type, detail }) => {
    if (type === 'can-shadow') canNotes.push(detail ?? '');
    else history.push(detail === undefined ? type : `${type}: ${detail}`);
  });
  link.onEngineState(state => history.push(`engine ${state}`));
  link.startDiscovery();

  return {
    link,
    time,
    forbidden,
    store: memoryStore(entries),
    /** What happened since the last call. */
    told: () => history.splice(0),
    /** What the CAN monitor, which is talkative, told since the last call. */
    toldOfCan: () => canNotes.splice(0),
    /** Lets time pass until the link is in that state. */
    reach: (state: LinkSnapshot['link'], limitMs = 30_000) =>
      time.until(() => link.getSnapshot().link === state, limitMs, `the link state "${state}"`),
    /** Completes the promise by letting time pass. */
    async settle<T>(promise: Promise<T>, limitMs = 30_000): Promise<T> {
      let done = false;
      const settled = promise.finally(() => {
        done = true;
      });
      settled.catch(() => {});
      await time.until(() => done, limitMs, 'the end of the call');
      return settled;
    },
  };
}

export type AdapterClass<T> = new (clock: Clock, profile: Partial<EmulatorProfile>) => T;

/** The link at 50 km/h with one emulated adapter, some seconds after the start. */
export async function driveWith<T extends Elm327Emulator = Elm327Emulator>(
  profile: Partial<EmulatorProfile>,
  Adapter: AdapterClass<T> = Elm327Emulator as never,
) {
  const rig = createLinkRig([{ id: 'test', transport: 'ble', name: 'OBD' }], () => adapter);
  // The same one for every connect: it stays plugged in and keeps its settings.
  const adapter: T = new Adapter(rig.time, profile);
  void rig.link.connect('test');
  await rig.reach('polling');
  adapter.setVehicle({ rpm: 1800, speedKph: 50 });
  await rig.time.run(8000);
  rig.told();
  return { ...rig, adapter };
}
