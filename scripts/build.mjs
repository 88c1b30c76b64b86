import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { tool } from './steps.mjs';

export const APP_FOLDER = 'build/app';
export const MAPS_FOLDER = 'build/maps';
/** The bundler's list of the files that it has put into the app. */
const BUNDLED = 'build/bundled.json';

/** Exports the web app and its service worker when a source is newer than the last export. */
export async function buildApp() {
  await whenStale(
    APP_FOLDER,
    [
      'src',
      'public',
      'assets',
      'scripts',
      'app.json',
      'babel.config.js',
      'metro.config.js',
      'package-lock.json',
    ],
    async () => {
      await tool('app', 'expo', ['export', '--platform', 'web', '--output-dir', APP_FOLDER], {
        env: { EXPO_OFFLINE: '1', EXPO_NO_TELEMETRY: '1', CI: '1' },
      });
      const { writeLicenses } = await import('./licenses.mjs');
      writeLicenses(join(APP_FOLDER, 'licenses.txt'), JSON.parse(readFileSync(BUNDLED, 'utf8')));
      const { writeServiceWorker } = await import('./serviceWorker.mjs');
      writeServiceWorker(APP_FOLDER, { servers: configuredServers() });
    },
  );
}

/** The origins of all addresses that the app's settings name. */
function configuredServers() {
  const { extra } = JSON.parse(readFileSync('app.json', 'utf8')).expo;
  const urls = Object.values(extra).filter(value => /^https?:/.test(value));
  return [...new Set(urls.map(url => new URL(url).origin))];
}

/** Builds the demo region when the builder, its data or the file formats changed. */
export async function buildDemoRegion() {
  await whenStale(MAPS_FOLDER, ['maps', 'src/nav', 'package-lock.json'], () =>
    tool('demo region', 'tsx', ['maps/region.ts', '--demo', '--out', MAPS_FOLDER]),
  );
}

/** The stamp lies beside the folder and is written last, so an interrupted build counts as none. */
async function whenStale(folder, sources, build) {
  const stamp = `${folder}.stamp`;
  const now = fingerprint(sources);
  if (existsSync(folder) && existsSync(stamp) && readFileSync(stamp, 'utf8') === now) return;
  rmSync(stamp, { force: true });
  await build();
  writeFileSync(stamp, now);
}

function fingerprint(sources) {
  const hash = createHash('sha256');
  for (const source of sources.filter(existsSync)) {
    const files = statSync(source).isDirectory()
      ? readdirSync(source, { recursive: true })
          .map(name => join(source, name))
          .sort()
      : [source];
    for (const file of files) {
      const { size, mtimeMs } = statSync(file);
      hash.update(`${file}\n${size}\n${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}
