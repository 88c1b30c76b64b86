// Node's own modules only.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';

const SOURCE = new URL('../src/platform/serviceWorker.js', import.meta.url);
const WORKER = 'serviceWorker.js';
const BUILD = 'build.json';
const PAGE = 'index.html';
/** A device keeps only the clips of its own voice: the app sees to that. */
const VOICES = '/assets/voice/';

/**
 * Makes an exported app installable: writes the service worker with the list of the build's files, and
 * build.json, by which running apps find out that there is a newer build. Run again, it does the same again.
 *
 * @param {string} folder The exported app.
 * @param {{ message?: string | null }} [options] What the update brings: the title of the last commit, unless given.
 */
export function writeServiceWorker(folder, { message = lastCommit('%s') } = {}) {
  const page = join(folder, PAGE);
  const html = readFileSync(page, 'utf8').replace(/\s*<meta name="build"[^>]*>/, '');
  writeFileSync(page, html);

  const build = { id: idOf(checksums(folder)), createdAt: new Date().toISOString(), message };
  const running = JSON.stringify({ ...build, commit: lastCommit('%h') });
  const meta = `<meta name="build" content="${escapeAttribute(running)}" />`;
  writeFileSync(
    page,
    html.replace('</head>', () => `${meta}</head>`),
  );

  const files = Object.entries(checksums(folder)).filter(([path]) => !path.includes(VOICES));
  const list = JSON.stringify({ ...build, files: Object.fromEntries(files) }, null, 1);
  writeFileSync(join(folder, WORKER), `const build = ${list};\n${readFileSync(SOURCE, 'utf8')}`);
  // Last: once a new id is told, all its files must be there.
  writeFileSync(join(folder, BUILD), JSON.stringify(build));
}

/** Checksums in the form that `fetch` verifies, by the file's address. */
function checksums(folder) {
  const files = readdirSync(folder, { recursive: true })
    .map(name => join(folder, name))
    .filter(file => statSync(file).isFile() && !file.endsWith('.map'))
    .sort();
  const entries = files.map(file => {
    const path = relative(folder, file).split(sep).join('/');
    const checksum = createHash('sha256').update(readFileSync(file)).digest('base64');
    return [new URL(encodeURI(path), 'http://app').pathname, `sha256-${checksum}`];
  });
  return Object.fromEntries(entries.filter(([path]) => path !== `/${WORKER}` && path !== `/${BUILD}`));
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

function escapeAttribute(text) {
  return text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
}
