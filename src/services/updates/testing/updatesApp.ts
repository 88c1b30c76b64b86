import { md5 } from 'hash-wasm';
import * as appNotice from '../../../platform/modules/appNotice.memory';
import * as network from '../../../platform/network.memory';
import * as permissions from '../../../platform/permissions.memory';
import * as screens from '../../../platform/screens.memory';
import * as script from '../../../platform/updates.memory';
import { startApp } from '../../offline-map/testing/app';
import { ORIGIN } from '../../offline-map/testing/mapServer';
import type { LatestBuild } from '../appBuild';
import { UpdateCenter } from '../updateCenter';

const APPS = `${ORIGIN}/apps/android`;

/** A newer build, and its file's content. */
export async function newBuild(change: Partial<LatestBuild> = {}) {
  const content = `build ${change.build ?? 121}`;
  const record = {
    build: 121,
    file: 'vurov 121+.apk',
    size: content.length,
    md5: await md5(content),
    platform: 'android',
    runtime: '2',
    version: '1.1.0',
    date: '2025-03-14T07:15:00Z',
    ...change,
  };
  return { record, content, url: `${APPS}/${encodeURIComponent(record.file)}` };
}

let running: UpdateCenter | null = null;

/** Starts the app anew, on a phone that has build 1. Its update center waits for its start. */
export function startUpdatesApp(options: Parameters<typeof startApp>[0] = {}) {
  running?.close();
  for (const { fake } of [network, permissions, screens, script]) fake.reset();
  appNotice.fake.set(null);
  const app = startApp(options);
  const center = new UpdateCenter({ maps: app.offlineMaps, origin: ORIGIN });
  running = center;
  return {
    ...app,
    center,
    state: center.store.getUpdateCenter,
    network: network.fake,
    permissions: permissions.fake,
    screens: screens.fake,
    script: script.fake,
    /** Makes this what the server says of the newest build; null: nothing is published. */
    announce(record: unknown, status = record === null ? 404 : 200) {
      app.http.fake.serve(({ url }) =>
        url === `${APPS}/latest.json` ? { status, body: JSON.stringify(record) } : { status: 404, body: '' },
      );
    },
  };
}
