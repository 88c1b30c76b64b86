import { expect, it } from 'vitest';
import { Elm327Emulator } from '../src/devtools/emulator/adapter';
import { STN_PROFILE } from '../src/devtools/emulator/emulatorProfiles';
import { MAZDA_BROADCAST } from '../src/devtools/emulator/mazdaFrames';
import { createClock } from '../src/vehicle/linkClock';
import { plugIn } from './bluetoothPeripheral';
import { testPage } from './testPage';

// Bluetooth is off by default on Linux.
const app = testPage('bluetooth', { args: ['--enable-experimental-web-platform-features'] });

it('drives with an adapter over Web Bluetooth, and finds it again after a lost link', async () => {
  const page = await app.open();
  const adapter = new Elm327Emulator(
    createClock(() => performance.now() * 1000),
    {
      ...STN_PROFILE,
      // No more than a slow machine can pass on.
      broadcast: MAZDA_BROADCAST.map(message => ({ ...message, periodMs: 100 })),
    },
  );
  adapter.setVehicle({ rpm: 1800, speedKph: 50 });
  const peripheral = await plugIn(page, adapter);

  await page.click('body');
  await page.waitForFunction(() => vehicle.link.getSnapshot().devices.length > 0);
  await page.evaluate(
    ids => {
      const { link } = vehicle;
      link.setCanShadow(ids);
      void link.connect(link.getSnapshot().devices[0].id);
    },
    MAZDA_BROADCAST.map(({ id }) => id),
  );
  await page.waitForFunction(() => vehicle.heard.speeds.length > 4 && vehicle.heard.canFrames > 50);
  const snapshot = () => page.evaluate(() => vehicle.link.getSnapshot());
  expect(await snapshot()).toMatchObject({
    link: 'polling',
    devices: [{ id: 'ble:OBDII', rank: 'remembered', profileId: 'fff0' }],
    adapter: {
      chip: STN_PROFILE.stn,
      connected: { gatt: { service: 'FFF0', notify: 'FFF1', write: 'FFF2' } },
    },
    vehicle: { vin: STN_PROFILE.vin },
    lastSpeed: { raw: 50 },
    canShadow: { failure: null },
  });

  await peripheral.drop();
  await page.waitForFunction(() => vehicle.heard.events.includes('link-lost'));
  await page.evaluate(() => {
    vehicle.heard.speeds.length = 0;
  });
  await page.waitForFunction(() => vehicle.heard.speeds.length > 2);
  // It tells the speed while it is still being set up again.
  await expect.poll(snapshot).toMatchObject({ link: 'polling', error: null });
});
