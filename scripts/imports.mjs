// What the project's files import of one another, read as text: a moment for all of them together.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path/posix';

const IMPORT = /\b(?:from|import|require|URL|mock)\s*\(?\s*['"](\.[^'"]+)['"]/g;
const TYPE_IMPORT = /^(?:import|export) type [^;'"]*from/gm;

/** All files of a folder, by their paths from the project's folder. */
export function filesIn(folder) {
  return readdirSync(folder, { recursive: true }).map(name => join(folder, name.replaceAll('\\', '/')));
}

/** The paths that a file imports, as they are written there: mostly without an ending. */
export function importsOf(file, { types = true } = {}) {
  const text = readFileSync(file, 'utf8');
  const read = types ? text : text.replace(TYPE_IMPORT, '');
  return [...read.matchAll(IMPORT)].map(([, path]) => join(dirname(file), path));
}
