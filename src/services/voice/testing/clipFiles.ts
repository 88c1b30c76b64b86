import { statSync } from 'node:fs';
import { createRequire } from 'node:module';

// In Node a packaged clip is its file.
createRequire(import.meta.url).extensions['.mp3'] = (module, file) => {
  module.exports = file;
};

const BYTES_PER_S = 4000;

export function clipSeconds(clip: unknown): number {
  return statSync(String(clip)).size / BYTES_PER_S;
}
