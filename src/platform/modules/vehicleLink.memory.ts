import { nowUs } from '../clock';
import { createEvents } from './events';
import type {
  BluetoothState,
  ConnectAnswer,
  ConnectRequest,
  VehicleLink,
  VehicleLinkEvents,
} from './vehicleLinkTypes';

type Transact = VehicleLink['transact'];

export type * from './vehicleLinkTypes';

const events = createEvents<VehicleLinkEvents>();
const connectAnswer: ConnectAnswer = { gattDump: [], deviceInfo: {}, protocol: null };
const silence: Transact = async () => ({ raw: '', status: 'timeout', txUs: nowUs(), rxUs: nowUs() });

/** An adapter in reach that answers nothing, until a test says otherwise. */
export const fake = {
  state: 'poweredOn' as BluetoothState,
  accessories: [] as { id: string; name: string }[],
  /** The calls received, as "name" or "name argument". */
  calls: [] as string[],
  connectRequests: [] as ConnectRequest[],
  onConnect: async (_request: ConnectRequest): Promise<ConnectAnswer> => connectAnswer,
  onTransact: silence,
  onInitialize: async (): Promise<void> => {},
  emit: events.emit,
  listeners: events.count,
  reset() {
    fake.state = 'poweredOn';
    fake.accessories = [];
    fake.calls = [];
    fake.connectRequests = [];
    fake.onConnect = async () => connectAnswer;
    fake.onTransact = silence;
    fake.onInitialize = async () => {};
  },
};

export const vehicleLink: VehicleLink = {
  addListener: events.addListener,
  nowUs,
  getBluetoothState: () => fake.state,
  async initialize(restoreIdentifier) {
    fake.calls.push(`initialize ${restoreIdentifier}`);
    await fake.onInitialize();
  },
  startScan(serviceUuids, namePrefixes) {
    fake.calls.push(`startScan ${namePrefixes ? '' : 'any '}${serviceUuids.join(' ')}`);
  },
  stopScan() {
    fake.calls.push('stopScan');
  },
  getMfiAccessories: () => fake.accessories,
  async showMfiPicker() {
    fake.calls.push('showMfiPicker');
  },
  async connect(request) {
    fake.calls.push(`connect ${request.id}`);
    fake.connectRequests.push(request);
    return fake.onConnect(request);
  },
  async disconnect() {
    fake.calls.push('disconnect');
  },
  async transact(command, timeoutMs) {
    fake.calls.push(`transact ${command}`);
    return fake.onTransact(command, timeoutMs);
  },
  async writeRaw(text) {
    fake.calls.push(`writeRaw ${text}`);
  },
};
