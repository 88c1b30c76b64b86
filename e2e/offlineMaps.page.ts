// The offline maps, over the browser's real files and network.
import * as files from '../src/platform/files';
import * as activeFiles from '../src/services/offline-map/activeFiles';
import * as maps from '../src/services/offline-map/offlineMaps';
import * as releases from '../src/services/offline-map/releases';

const functions = { files, ...activeFiles, ...maps, ...releases };

declare global {
  var offlineMaps: typeof functions;
}
globalThis.offlineMaps = functions;
