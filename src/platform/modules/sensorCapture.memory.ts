import { nowUs } from '../clock';
import { createEvents } from './events';
import type {
  HealthReport,
  ImuOptions,
  LaunchInfo,
  ProcessStats,
  SensorCapture,
  SensorCaptureEvents,
} from './sensorCaptureTypes';

export type * from './sensorCaptureTypes';

const events = createEvents<SensorCaptureEvents>();

const initial = () => ({
  permission: 'granted',
  hasImu: true,
  /** Thrown by the next starts, until null is set. */
  gnssFailure: null as Error | null,
  imuFailure: null as Error | null,
  /** The calls received. */
  calls: [] as string[],
  imuOptions: null as ImuOptions | null,
  rotation: 0,
  launch: {
    wallMs: 0,
    uptimeUs: 0,
    inBackground: false,
    reasons: [],
    previous: null,
  } as LaunchInfo,
  stats: {
    footprintMb: 100,
    headroomMb: 1000,
    cpuS: 0,
    thermal: 'nominal',
    lowPower: false,
  } as ProcessStats,
  reports: [] as HealthReport[],
});

/** A phone that may tell where it is and has all sensors, until a test says otherwise. */
export const fake = {
  ...initial(),
  emit: events.emit,
  reset() {
    Object.assign(fake, initial());
  },
};

export const sensorCapture: SensorCapture = {
  addListener: events.addListener,
  nowUs,
  getPermissions: async () => ({ location: fake.permission }),
  async requestLocationPermission() {
    fake.calls.push('requestLocationPermission');
    return fake.permission;
  },
  async startGnss() {
    fake.calls.push('startGnss');
    if (fake.gnssFailure) throw fake.gnssFailure;
    return fake.permission === 'granted';
  },
  async stopGnss() {
    fake.calls.push('stopGnss');
  },
  async startImu(options) {
    fake.calls.push('startImu');
    fake.imuOptions = options;
    if (fake.imuFailure) throw fake.imuFailure;
    return fake.hasImu;
  },
  async stopImu() {
    fake.calls.push('stopImu');
  },
  displayRotation: () => fake.rotation,
  launchInfo: () => fake.launch,
  async processStats(appState, context) {
    fake.calls.push(`processStats ${appState} ${context}`);
    return fake.stats;
  },
  takeHealthReports: () => fake.reports.splice(0),
  async setLocationSession(on) {
    fake.calls.push(`setLocationSession ${on}`);
    return on;
  },
  simulateSystemKill() {
    fake.calls.push('simulateSystemKill');
  },
};
