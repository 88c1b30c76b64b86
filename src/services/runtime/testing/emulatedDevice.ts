import '../../position/nav.worker';
import { vi } from 'vitest';
import { Elm327Emulator } from '../../../devtools/emulator/adapter';
import { fake as app } from '../../../platform/appState.memory';
import { nowUs } from '../../../platform/clock';
import { fake as files } from '../../../platform/files.memory';
import { fake as texts } from '../../../platform/keyValue.memory';
import { kvStore } from '../../../platform/kvStore';
import { fake as sensors } from '../../../platform/modules/sensorCapture.memory';
import { fake as bluetooth } from '../../../platform/modules/vehicleLink.memory';
import { fake as permissions } from '../../../platform/permissions.memory';
import { fake as reports } from '../../../platform/reports.memory';
import { createClock } from '../../../vehicle/linkClock';
import { provideServices } from '../buildRuntime';

/** A phone on which the app was never started. The services themselves are the app's own; they need fake timers. */
export function newPhone(): void {
  for (const twin of [app, files, texts, sensors, bluetooth, permissions, reports]) twin.reset();
  provideServices();
}

/** Ends the app as the system would, and builds the services of its next run when they are asked for. */
export function restartApp(): void {
  const nowMs = Date.now();
  vi.useRealTimers();
  vi.useFakeTimers({ now: nowMs });
  files.restart();
  provideServices();
}

/** An adapter that the app connected to before, in a car at 50 km/h. */
export function plugInKnownAdapter(): void {
  const id = 'ble:OBDII';
  kvStore.setJson('vehicleLink.adapters', [{ id, transport: 'ble', name: 'OBDII', lastVerifiedAt: 1 }]);
  const adapter = new Elm327Emulator(createClock(() => performance.now() * 1000));
  adapter.setVehicle({ ignition: true, rpm: 1800, speedKph: 50 });
  bluetooth.onConnect = async () => {
    await adapter.connect();
    return { gattDump: [], deviceInfo: {}, protocol: null };
  };
  bluetooth.onTransact = (command, timeoutMs) => adapter.exchange(command, timeoutMs);
}

/** The satellites see the car drive north at 36 km/h, so many seconds after it set out. */
export function seeCarDriving(second: number): void {
  const lat = 46.45 + (10 * second) / 111_195;
  const fix = { lat, lon: 30.75, hAcc: 6, speed: 10, courseRad: 0 };
  sensors.emit('onGnss', { ...fix, tUs: nowUs(), utcUs: 1000 * Date.now(), deliveryDelayUs: 0 });
}
