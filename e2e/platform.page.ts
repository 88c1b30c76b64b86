// Nothing but the platform layer.
import { keepAwake } from '../src/platform/awake';
import { deviceDetails } from '../src/platform/deviceDetails';
import { getColorScheme } from '../src/platform/display';
import * as downloads from '../src/platform/downloads';
import * as files from '../src/platform/files';
import * as http from '../src/platform/http';
import * as keyValue from '../src/platform/keyValue';
import { reports } from '../src/platform/reports';
import * as secure from '../src/platform/secure';
import { updates } from '../src/platform/updates';
import { startRuntime } from '../src/platform/workerRuntime';

/** Resolves when the disk has all that the page has written so far. */
async function written(): Promise<void> {
  // Writes one more file and asks for it. This counts on the file layer working in order: once the
  // last file is answered for, the writes before it are done.
  const last = `${files.cacheUri}/last.json`;
  files.writeText(last, '');
  await files.info(last);
}

/**
 * What the tests can reach inside the page. A part that is not listed here does not exist for
 * them.
 */
const layer = {
  deviceDetails,
  downloads,
  files,
  getColorScheme,
  http,
  keepAwake,
  keyValue,
  reports,
  secure,
  updates,
  written,
  startRuntime: (file = 'echo.worker') =>
    startRuntime('nav', () => new Worker(new URL(`./${file}`, window.location.href))),
};

/**
 * It takes a var: a let or const would not become a property of globalThis.
 */
declare global {
  var platform: typeof layer;
}

globalThis.platform = layer;
