import { md5 } from 'hash-wasm';
import { startApp } from '../../offline-map/testing/app';
import { ORIGIN } from '../../offline-map/testing/mapServer';
import type { LatestBuild } from '../appBuild';

const APPS = `${ORIGIN}/apps/android`;

/** A newer build, and its file's content. */
export async function newBuild(change: Partial<LatestBuild> = {}) {
  const content = `build ${change.build ?? 121}`;
  const record = {
    ...{ build: 121, file: 'vurov 121+.apk', size: content.length, md5: await md5(content) },
    ...{ platform: 'android', runtime: '2', version: '1.1.0', date: '2025-03-14T07:15:00Z' },
    ...change,
  };
  return { record, content, url: `${APPS}/${encodeURIComponent(record.file)}` };
}

/** Starts the app anew, on a phone that has build 1. */
export async function startUpdatesApp(options: Parameters<typeof startApp>[0] = {}) {
  const app = await startApp(options);
  const rest = {
    ...(await import('../appBuild')),
    ...(await import('../buildDownload')),
    ...(await import('../mapUpdates')),
    ...(await import('../updateState')),
    ...(await import('../updateCenter')),
  };
  return {
    ...app,
    updates: rest,
    /** Makes this what the server says of the newest build; null: nothing is published. */
    announce(record: unknown, status = record === null ? 404 : 200) {
      app.http.fake.serve(({ url }) =>
        url === `${APPS}/latest.json` ? { status, body: JSON.stringify(record) } : { status: 404, body: '' },
      );
    },
  };
}
