import { vi } from 'vitest';
import * as appState from '../../../platform/appState.memory';
import * as downloads from '../../../platform/downloads.memory';
import * as files from '../../../platform/files.memory';
import * as http from '../../../platform/http.memory';
import * as keyValue from '../../../platform/keyValue.memory';
import * as activeFiles from '../activeFiles';
import { OfflineMaps } from '../offlineMaps';
import * as releases from '../releases';
import { ORIGIN, type Release } from './mapServer';

/** What is left of the app when it ends: its files by path, and its stored texts by key. */
export interface Kept {
  files: Map<string, Uint8Array>;
  texts: Map<string, string>;
}

const NOTHING: Kept = { files: new Map(), texts: new Map() };

const device = { appState, downloads, files, http, keyValue };

export type App = ReturnType<typeof startApp>;

let running: OfflineMaps | null = null;

/** Ends the offline maps that run, and starts them anew on a device with nothing but what an earlier run left. */
export function startApp({ kept = NOTHING, before }: { kept?: Kept; before?: () => void } = {}) {
  running?.downloads.close();
  for (const { fake } of Object.values(device)) fake.reset();
  // A test may have listened in on the old list.
  files.fake.calls = [];
  for (const [path, bytes] of kept.files) {
    files.store.makeFolder(path.slice(0, path.lastIndexOf('/')));
    files.store.writeFile(path, bytes as Uint8Array<ArrayBuffer>);
  }
  for (const [key, text] of kept.texts) keyValue.setText(key, text);
  before?.();

  const offlineMaps = new OfflineMaps({ origin: ORIGIN });
  running = offlineMaps;
  const { packs, regions, downloads: download, plannedBytes } = offlineMaps;
  return {
    ...device,
    offlineMaps,
    /** What the rest of the app calls. */
    maps: { ...releases, ...activeFiles, ...packs, ...regions, ...download, plannedBytes },
    /** Makes this the server's current release. */
    publish({ catalog, files: assets }: Release) {
      const folder = `${ORIGIN}/maps/${catalog.osm_date}/`;
      const answers: Record<string, unknown> = {
        [`${ORIGIN}/maps/latest.json`]: { osm_date: catalog.osm_date },
        [`${folder}index.json`]: catalog,
      };
      http.fake.serve(({ url }) =>
        url in answers ? { status: 200, body: JSON.stringify(answers[url]) } : { status: 404, body: '' },
      );
      for (const [asset, bytes] of Object.entries(assets)) {
        downloads.fake.serve(folder + encodeURIComponent(asset), bytes);
      }
    },
    /** What would be left if the app ended now, or with `pick`, which chooses below a number, if the power did. */
    keep(pick?: (below: number) => number): Kept {
      const { fake, getText } = keyValue;
      return {
        files: filesIn('/documents', pick && files.fake.afterPowerCut(pick)),
        texts: new Map(fake.keys().map(key => [key, getText(key)!])),
      };
    },
    /** The content of the map folder by path, the record left out. */
    mapFiles(): Record<string, string> {
      const entries = [...filesIn('/documents/maps')];
      const decoder = new TextDecoder();
      const texts = entries.map(([path, bytes]) => [
        path.slice('/documents/maps/'.length),
        bytes.length < 1000 ? decoder.decode(bytes) : bytes.length,
      ]);
      return Object.fromEntries(texts.filter(([path]) => path !== 'installed.json'));
    },
  };
}

function filesIn(folder: string, store = files.store, found = new Map<string, Uint8Array>()) {
  if (!store.exists(folder)) return found;
  for (const { name, size } of store.list(folder)) {
    const path = `${folder}/${name}`;
    if (size === null) filesIn(path, store, found);
    else found.set(path, store.readFile(path));
  }
  return found;
}

/** Lets time pass, in steps that leave room for work outside the timers, until this holds. */
export async function until(holds: () => boolean, limitMs = 60_000): Promise<void> {
  for (let passed = 0; !holds(); passed += 10) {
    if (passed > limitMs) throw new Error(`not within ${limitMs} ms: ${holds}`);
    await vi.advanceTimersByTimeAsync(10);
    await new Promise<void>(resolve => setImmediate(resolve));
  }
}
