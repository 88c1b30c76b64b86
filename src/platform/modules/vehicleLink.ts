/// <reference types="web-bluetooth" />
import type { VehicleLink } from './vehicleLinkTypes';
import { createWebBluetoothLink } from './webBluetooth';

export type * from './vehicleLinkTypes';

export const vehicleLink: VehicleLink = createWebBluetoothLink(globalThis.navigator?.bluetooth);
