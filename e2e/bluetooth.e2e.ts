import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import { expect, it } from 'vitest';
import { findBrowser } from '../scripts/browser.mjs';
import { serve } from '../scripts/serve.mjs';
import { Elm327Emulator } from '../src/devtools/emulator/adapter';
import { MAZDA_BROADCAST } from '../src/devtools/emulator/mazdaFrames';
import { STN_PROFILE } from '../src/devtools/emulator/profiles';
import { createClock } from '../src/vehicle/clock';
import { plugIn } from './bluetooth/peripheral';
import { temporaryFolder } from './browser';

async function openPage() {
  const folder = temporaryFolder();
  await build({
    entryPoints: ['e2e/bluetooth/page.ts'],
    bundle: true,
    outfile: join(folder, 'page.js'),
    logLevel: 'warning',
  });
  writeFileSync(
    join(folder, 'index.html'),
    '<!DOCTYPE html><body>Search<script src="/page.js"></script></body>',
  );
  const server = await serve({ '/': folder });
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    // Bluetooth is off by default on Linux.
    args: ['--enable-experimental-web-platform-features'],
    chromiumSandbox: process.getuid?.() !== 0,
  });
  const page = await browser.newPage();
  await page.goto(server.url);
  return {
    page,
    async close() {
      await browser.close();
      await server.close();
      rmSync(folder, { recursive: true });
    },
  };
}

it('drives with an adapter over Web Bluetooth, and finds it again after a lost link', async () => {
  const { page, close } = await openPage();
  const adapter = new Elm327Emulator(
    createClock(() => performance.now() * 1000),
    {
      ...STN_PROFILE,
      broadcast: MAZDA_BROADCAST,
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
  expect(await snapshot()).toMatchObject({ link: 'polling', error: null });
  await close();
});
