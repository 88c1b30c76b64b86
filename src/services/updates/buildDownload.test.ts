import { expect, onTestFinished, test, vi } from 'vitest';
import { fake as device } from '../../platform/device.memory';
import { ORIGIN } from '../offline-map/testing/mapServer';
import { fetchLatestBuild } from './appBuild';
import { newBuild, startUpdatesApp } from './testing/updatesApp';

test.each([
  [{}, 121],
  [{ date: undefined, notes: undefined }, 121],
  [{ build: '121' }, undefined],
  [{ build: 121.5 }, undefined],
  [{ file: undefined }, undefined],
  [{ file: '../../maps/installed.json' }, undefined],
  [{ file: '..' }, undefined],
  [{ file: 'a\\b' }, undefined],
  [{ platform: 'ios' }, undefined],
])('a record with %o offers build %s', async (change, build) => {
  const app = startUpdatesApp();
  app.announce({ ...(await newBuild()).record, ...change });
  expect((await fetchLatestBuild(ORIGIN))?.build).toBe(build);
});

test('what else the server may say', async () => {
  const app = startUpdatesApp();
  app.announce(null);
  expect(await fetchLatestBuild(ORIGIN)).toBeNull();
  app.announce({}, 500);
  await expect(fetchLatestBuild(ORIGIN)).rejects.toThrow('Latest build: HTTP 500');
});

test.each([
  ['http://maps.test', 'no https'],
  ['http://localhost:8080', 'no connection'],
])('a build from %s: %s', async (origin, failure) => {
  startUpdatesApp();
  await expect(fetchLatestBuild(origin)).rejects.toThrow(failure);
});

test('a web build has no native one', async () => {
  const app = startUpdatesApp();
  app.announce({ ...(await newBuild()).record, platform: 'web' });
  device.setPlatform('web');
  onTestFinished(device.reset);
  expect(await fetchLatestBuild(ORIGIN)).toBeNull();
  expect(app.http.fake.calls).toEqual([]);
});

/** The app has found a newer build, whose file the server has. */
async function withNewBuild() {
  const app = startUpdatesApp();
  const offer = await newBuild();
  const opened: unknown[] = [];
  app.screens.setStartActivity(async request => void opened.push(request));
  app.center.store.show({ latest: { ...offer.record, notes: [] } as never });
  app.downloads.fake.serve(offer.url, offer.content);
  const folder = `${app.files.cacheUri}/app-update`;
  return {
    app,
    opened,
    ...offer,
    shown: () => app.state().download,
    kept: () => app.files.list(folder).map(({ name }) => name),
    file: `${folder}/${encodeURIComponent(offer.record.file)}`,
  };
}

test('a build is fetched once, checked and handed to the installer', async () => {
  const { app, opened, shown, kept, record, file } = await withNewBuild();
  await app.center.builds.getBuild({ install: true });
  expect(shown()).toEqual({ build: 121, phase: 'ready', bytes: record.size, total: record.size });
  expect(opened).toEqual([expect.objectContaining({ data: file, flags: 1 })]);
  await app.center.builds.getBuild();
  expect([app.downloads.fake.calls.length, kept()]).toEqual([1, [record.file]]);

  // Somebody changes the file before the driver gets to it.
  app.files.writeText(file, 'x'.repeat(record.size));
  await expect(app.center.builds.openBuild()).rejects.toThrow('The download is damaged: try again');
  expect([opened.length, kept(), shown()?.phase]).toEqual([1, [], 'failed']);
});

test('a damaged build is never opened', async () => {
  const { app, opened, shown, kept, url, record } = await withNewBuild();
  app.downloads.fake.serve(url, 'x'.repeat(record.size));
  await app.center.builds.getBuild({ install: true });
  expect(shown()).toMatchObject({ phase: 'failed', bytes: 0, error: 'The download is damaged: try again' });
  expect([opened, kept()]).toEqual([[], []]);
});

test('a download that is cancelled and started anew ends as the new one does', async () => {
  const { app, opened, shown, url, content } = await withNewBuild();
  const { getBuild, cancelBuildDownload } = app.center.builds;
  app.downloads.fake.serve(url, content, { cutAfter: 3, hangs: true });
  const first = getBuild({ install: true });
  await vi.waitFor(() => expect(app.downloads.fake.calls).toHaveLength(1));
  await getBuild();
  cancelBuildDownload();
  expect(shown()).toBeNull();
  app.downloads.fake.serve(url, content);
  const second = getBuild();
  await first;
  expect(shown()).toMatchObject({ phase: 'downloading' });
  await second;
  expect(shown()).toMatchObject({ phase: 'ready' });
  expect([app.downloads.fake.calls.length, opened]).toEqual([2, []]);
});
