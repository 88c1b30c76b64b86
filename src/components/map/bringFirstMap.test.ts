/*
 * Checks when bringFirstMap downloads a region unasked and when it must hold back. Each case
 * starts its own app, publishes a release, reports networks through arrive and looks at which
 * region is active afterwards. A release has to be published before the network arrives, or the
 * catalog can't be loaded.
 */
import { expect, it, vi } from 'vitest';
import { Emitter } from '../../platform/emitter';
import type { DownloadNetworkKind } from '../../services/offline-map/downloadNetwork';
import { startApp } from '../../services/offline-map/testing/app';
import { contents, makeRelease } from '../../services/offline-map/testing/mapServer';
import { bringFirstMap } from './bringFirstMap';

const ODESA = { odesa: { tiles: 'a' } };
const release = (regions: Parameters<typeof contents>[1]) => makeRelease(contents('2026-01-01', regions));
const ONE = await release(ODESA);
const TWO = await release({ ...ODESA, lviv: { tiles: 'b' } });

function start() {
  const { offlineMaps, maps, publish } = startApp();
  const networks = new Emitter<[DownloadNetworkKind]>();
  const open = () => bringFirstMap(offlineMaps, listener => networks.on(listener));
  let close = open();
  // Starts the watcher anew, which forgets its own flags, while the app and its stored settings
  // stay.
  const reopen = () => {
    close();
    close = open();
  };
  const state = maps.getMapPacks;
  /** Reports a network and waits until nothing is under way. */
  const arrive = async (network: DownloadNetworkKind) => {
    networks.emit(network);
    // Waits for both, because a catalog that has just loaded can set off a download.
    await vi.waitUntil(() => !state().catalogLoading && !state().download);
    return state().installed.active;
  };
  return { maps, publish, state, arrive, reopen };
}

it('brings the only region as soon as there is a free network', async () => {
  const { publish, arrive, state } = start();
  // Nothing is published yet, so this load fails and the catalog stays null, which lets a later
  // network try again.
  await arrive('unmetered');
  expect(state().catalogError).toContain('no connection');
  publish(ONE);
  expect(await arrive('none')).toBeNull();
  // A metered network loads the catalog but no region.
  expect(await arrive('metered')).toBeNull();
  expect(state().catalog).not.toBeNull();
  expect(await arrive('unmetered')).toBe('odesa');
});

it('leaves a choice to the driver, and what the driver cancels or deletes', async () => {
  const several = start();
  several.publish(TWO);
  expect(await several.arrive('unmetered')).toBeNull();

  const cancelled = start();
  cancelled.publish(ONE);
  const stop = cancelled.maps.subscribeMapPacks(() => {
    if (cancelled.state().download) cancelled.maps.cancelDownload();
  });
  await cancelled.arrive('unmetered');
  // Without this, a second download would be cancelled too, and the null below would prove
  // nothing.
  stop();
  expect(await cancelled.arrive('unmetered')).toBeNull();

  const deleted = start();
  deleted.publish(ONE);
  expect(await deleted.arrive('unmetered')).toBe('odesa');
  deleted.maps.removeRegion('odesa');
  // With the flags gone, only the stored mark of a first map already brought can prevent another
  // download.
  deleted.reopen();
  expect(await deleted.arrive('unmetered')).toBeNull();
});
