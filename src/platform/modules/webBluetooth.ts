/// <reference types="web-bluetooth" />
import { nowUs } from '../clock';
import { createEvents } from './events';
import { GattConnection } from './gattConnection';
import { PickedDevices } from './pickedDevices';
import type { VehicleLink, VehicleLinkEvents } from './vehicleLinkTypes';

/** BLE adapters over Web Bluetooth. */
export function createWebBluetoothLink(bluetooth: Bluetooth | undefined): VehicleLink {
  const events = createEvents<VehicleLinkEvents>();
  const devices = new PickedDevices(bluetooth, {
    onState: state => events.emit('onBluetoothState', { state }),
    // `connection` is declared below, as the two need each other; this works because the callback
    // reads it only when called, which must not happen during construction.
    onLost: device => connection.lost(device),
  });
  const connection = new GattConnection(devices, {
    onText: (text, rxUs) => events.emit('onUnsolicited', { text, rxUs }),
    onDropped: reason => events.emit('onLinkState', { state: 'disconnected', reason }),
  });
  // Number of the current scan. Starting and stopping both raise it, which disowns an older
  // chooser that is still open.
  let scan = 0;

  return {
    addListener: events.addListener,
    nowUs,
    getBluetoothState: devices.state,
    initialize: () => devices.refresh(),
    scanNeedsTap: true,
    isAllowed: devices.isAllowed,

    /** Opens the browser's chooser and reports the device picked in it. */
    startScan(serviceUuids, namePrefixes) {
      const run = ++scan;
      devices
        .pick(serviceUuids, namePrefixes)
        .then(({ id, name }) => {
          // If scan 1 was stopped, `scan` is 2 and a device picked late is dropped; the check
          // below likewise keeps its end quiet.
          if (run !== scan) return;
          events.emit('onScanBatch', {
            // Nobody knows what a device offers that was picked from all.
            devices: [
              { id, transport: 'ble', name, serviceUuids: namePrefixes ? serviceUuids : [], seenUs: nowUs() },
            ],
          });
        })
        // Closing the chooser without a choice is no failure.
        .catch(() => {})
        .then(() => {
          // Comes after the catch, so a choice and a closed chooser both end the scan, and a batch
          // precedes its end.
          if (run === scan) events.emit('onScanEnd', {});
        });
    },
    stopScan() {
      scan++;
    },

    getMfiAccessories: () => [],
    async showMfiPicker() {},

    connect: request => connection.connect(request),
    async disconnect() {
      connection.release();
    },

    async transact(command, timeoutMs) {
      // Being async turns an error thrown by `line()` into a rejection, which is what callers
      // handle.
      return connection.line().transact(command, timeoutMs);
    },
    async writeRaw(text) {
      await connection.line().send(text);
    },
  };
}
