import { vi } from 'vitest';
import { ORIGIN, type Release } from './mapServer';

/** What is left of the app when it ends: its files by path, and its stored texts by key. */
export interface Kept {
  files: Map<string, Uint8Array>;
  texts: Map<string, string>;
}

const NOTHING: Kept = { files: new Map(), texts: new Map() };

export type App = Awaited<ReturnType<typeof startApp>>;

/**
 * Starts the offline maps anew, on a device of their own with what an earlier run left. That run may go on
 * in its own world: nothing it still does is seen here, as if it had been killed.
 */
export async function startApp({
  kept = NOTHING,
  before,
}: {
  kept?: Kept;
  before?: (files: TwinFiles) => void;
} = {}) {
  vi.resetModules();
  const device = {
    files: await import('../../../platform/files.memory'),
    downloads: await import('../../../platform/downloads.memory'),
    http: await import('../../../platform/http.memory'),
    keyValue: await import('../../../platform/keyValue.memory'),
    appState: await import('../../../platform/appState.memory'),
    build: await import('../../../platform/device.memory'),
  };
  device.build.fake.setExtras({ updatesOrigin: ORIGIN });
  putBack(device.files, kept.files);
  for (const [key, text] of kept.texts) device.keyValue.setText(key, text);
  before?.(device.files);

  const maps = {
    ...(await import('../mapPackStore')),
    ...(await import('../releases')),
    ...(await import('../activeFiles')),
    ...(await import('../installedRegions')),
    ...(await import('../planDownload')),
    ...(await import('../mapDownload')),
    ...(await import('../runDownload')),
  };
  return {
    ...device,
    maps,
    /** Makes this the server's current release. */
    publish({ catalog, files }: Release) {
      const folder = `${ORIGIN}/maps/${catalog.osm_date}/`;
      const answers: Record<string, unknown> = {
        [`${ORIGIN}/maps/latest.json`]: { osm_date: catalog.osm_date },
        [`${folder}index.json`]: catalog,
      };
      device.http.fake.serve(({ url }) =>
        url in answers ? { status: 200, body: JSON.stringify(answers[url]) } : { status: 404, body: '' },
      );
      for (const [asset, bytes] of Object.entries(files)) {
        device.downloads.fake.serve(folder + encodeURIComponent(asset), bytes);
      }
    },
    /** What would be left if the app ended now. */
    keep(): Kept {
      const { fake, getText } = device.keyValue;
      return {
        files: filesIn(device.files.store, '/documents'),
        texts: new Map(fake.keys().map(key => [key, getText(key)!])),
      };
    },
    /** The content of the map folder by path, the record left out. */
    mapFiles(): Record<string, string> {
      const entries = [...filesIn(device.files.store, '/documents/maps')];
      const decoder = new TextDecoder();
      const texts = entries.map(([path, bytes]) => [
        path.slice('/documents/maps/'.length),
        bytes.length < 1000 ? decoder.decode(bytes) : bytes.length,
      ]);
      return Object.fromEntries(texts.filter(([path]) => path !== 'installed.json'));
    },
  };
}

type TwinFiles = typeof import('../../../platform/files.memory');

function filesIn(store: TwinFiles['store'], folder: string, found = new Map<string, Uint8Array>()) {
  if (!store.exists(folder)) return found;
  for (const { name, size } of store.list(folder)) {
    const path = `${folder}/${name}`;
    if (size === null) filesIn(store, path, found);
    else found.set(path, store.readFile(path));
  }
  return found;
}

function putBack({ store }: TwinFiles, files: Kept['files']): void {
  for (const [path, bytes] of files) {
    store.makeFolder(path.slice(0, path.lastIndexOf('/')));
    store.writeFile(path, bytes as Uint8Array<ArrayBuffer>);
  }
}

/** Lets time pass, in steps that leave room for work outside the timers, until this holds. */
export async function until(holds: () => boolean, limitMs = 60_000): Promise<void> {
  for (let passed = 0; !holds(); passed += 10) {
    if (passed > limitMs) throw new Error(`not within ${limitMs} ms: ${holds}`);
    await vi.advanceTimersByTimeAsync(10);
    await new Promise<void>(resolve => setImmediate(resolve));
  }
}
