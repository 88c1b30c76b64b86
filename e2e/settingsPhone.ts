// Makes the browser a phone that can do what no page can. Must load before the app's own modules, which read some of it.
import { fake as device } from '../src/platform/device.memory';
import { fake as sharing } from '../src/platform/modules/positionShare.memory';
import { vehicleLink } from '../src/platform/modules/vehicleLink';
import { updates } from '../src/platform/updates';

device.setLanguages(navigator.language.slice(0, 2));
device.setExtras({
  // "?store" opens the app as a store's build.
  distribution: new URLSearchParams(location.search).has('store') ? 'store' : '',
  tripUploadUrl: `${location.origin}/upload`,
  supportEmail: 'help@example.org',
  privacyPolicyUrl: 'https://example.org/privacy.html',
  updatesOrigin: location.origin,
});
Object.assign(updates, { enabled: true, embeddedLaunch: true, runtimeVersion: '1' });

const car = { address: '00:11:22:33:44:55', name: 'Škoda Audio' };
let wakeDevices: (typeof car)[] = [];
Object.assign(vehicleLink, {
  wakeSupported: () => true,
  wakeDevices: () => wakeDevices,
  async addWakeDevice() {
    wakeDevices = [car];
    return car;
  },
  forgetWakeDevice() {
    wakeDevices = [];
  },
});

sharing.set({
  setup: () => ({
    developerOptions: true,
    mockLocationApp: false,
    playServices: true,
    navigators: ['com.waze', 'com.google.android.apps.maps'],
  }),
  start: async () => {},
  stop: async () => {},
  publish: () => true,
  readBack: async () => null,
  openApp() {},
  addListener: () => ({ remove() {} }),
});
