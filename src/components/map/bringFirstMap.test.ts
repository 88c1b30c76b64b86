import { expect, it } from 'vitest';
import { startApp } from '../../services/offline-map/testing/app';
import { contents, makeRelease } from '../../services/offline-map/testing/mapServer';
import { bringFirstMap } from './bringFirstMap';

const RELEASE = await makeRelease(contents('2026-01-01', { odesa: { tiles: 'a' }, lviv: { tiles: 'b' } }));

function start() {
  const app = startApp();
  return {
    ...app,
    bringFirstMap: (when: Parameters<typeof bringFirstMap>[1]) => bringFirstMap(app.offlineMaps, when),
    active: () => app.maps.getMapPacks().installed.active,
  };
}

it('brings the first region as soon as there is a network, and by itself only where that is free', async () => {
  const free = start();
  await free.bringFirstMap({ network: 'none' });
  expect(free.maps.getMapPacks().catalogError).toContain('no connection');
  free.publish(RELEASE);
  await free.bringFirstMap({ network: 'unmetered' });
  expect(free.active()).toBe('odesa');

  const metered = start();
  metered.publish(RELEASE);
  await metered.bringFirstMap({ network: 'metered' });
  expect(metered.active()).toBeNull();
  await metered.bringFirstMap({ byDriver: true });
  expect(metered.active()).toBe('odesa');
});

it('leaves a cancelled download to the driver', async () => {
  const { bringFirstMap, maps, publish, active } = start();
  publish(RELEASE);
  maps.subscribeMapPacks(() => maps.getMapPacks().download && maps.cancelDownload());
  await bringFirstMap({ network: 'unmetered' });
  await bringFirstMap({ network: 'unmetered' });
  expect([active(), maps.getMapPacks().download]).toEqual([null, null]);
});
