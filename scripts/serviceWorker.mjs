// Node's own modules only.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { addMeta, finishPage } from './page.mjs';

const SOURCE = new URL('../src/platform/serviceWorker.js', import.meta.url);
const WORKER = 'serviceWorker.js';
const BUILD = 'build.json';
const PAGE = 'index.html';

/** A device keeps only the clips of its own voice: the app sees to that. */
const VOICES = '/assets/voice/';

/**
 * Makes an exported app installable: finishes its page, writes the service worker with the list of the build's files,
 * and build.json, by which running apps find out that there is a newer build.
 *
 * @param {string} folder The exported app.
 * @param {{ message?: string | null, servers?: string[] }} [options] What the update brings: the title of the last
 *   commit, unless given. And the origins that the app may call besides its own.
 */
export function writeServiceWorker(folder, { message = lastCommit('%s'), servers = [] } = {}) {
  const page = join(folder, PAGE);
  const sizes = Object.fromEntries(
    installedFiles(folder).map(([address, file]) => [address, statSync(file).size]),
  );
  const html = finishPage(readFileSync(page, 'utf8'), { sizes, servers });
  writeFileSync(page, html);

  const build = { id: idOf(checksums(folder)), createdAt: new Date().toISOString(), message };
  writeFileSync(page, addMeta(html, 'name="build"', JSON.stringify({ ...build, commit: lastCommit('%h') })));

  const list = JSON.stringify({ ...build, files: checksums(folder) }, null, 1);
  writeFileSync(join(folder, WORKER), `const build = ${list};\n${readFileSync(SOURCE, 'utf8')}`);
  // Last: once a new id is told, all its files must be there.
  writeFileSync(join(folder, BUILD), JSON.stringify(build));
}

/** Checksums in the form that `fetch` verifies, by the file's address. */
function checksums(folder) {
  return Object.fromEntries(
    installedFiles(folder).map(([address, file]) => {
      const checksum = createHash('sha256').update(readFileSync(file)).digest('base64');
      return [address, `sha256-${checksum}`];
    }),
  );
}

/** Addresses and places of the files that are there without a network. */
function installedFiles(folder) {
  return readdirSync(folder, { recursive: true })
    .map(name => join(folder, name))
    .filter(file => statSync(file).isFile())
    .sort()
    .map(file => {
      const path = relative(folder, file).split(sep).join('/');
      return [new URL(encodeURI(path), 'http://app').pathname, file];
    })
    .filter(([address]) => ![`/${WORKER}`, `/${BUILD}`].includes(address) && !address.includes(VOICES));
}

/** The same files give the same id, so building again offers no update. */
function idOf(files) {
  return createHash('sha256').update(JSON.stringify(files)).digest('hex').slice(0, 12);
}

/** What git's format gives of the sources' commit; null outside a clone. */
function lastCommit(format) {
  const { status, stdout } = spawnSync('git', ['log', '-1', '--abbrev=7', `--format=${format}`], {
    encoding: 'utf8',
  });
  return status === 0 ? stdout.trim() : null;
}
