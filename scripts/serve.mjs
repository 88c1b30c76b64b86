// Node's own modules only, since this also serves right after a fresh clone.
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import { extname, resolve, sep } from 'node:path';
import { pipeline } from 'node:stream';
import { constants, createBrotliCompress } from 'node:zlib';

const TYPES = {
  '.css': 'text/css; charset=utf-8',
  '.geojson': 'application/geo+json',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.m4a': 'audio/mp4',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.pbf': 'application/x-protobuf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webmanifest': 'application/manifest+json',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** What the app consists of. Maps go out as they are, since their downloads resume at byte positions. */
const COMPRESSED = ['.css', '.html', '.js', '.svg', '.ttf', '.txt', '.webmanifest'];

const HEADERS = {
  // Without these two the browser gives the page no shared memory, and so no synchronous files.
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'require-corp',
  // Page addresses can hold positions.
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  // Ask each time whether the file changed; the service worker keeps the app for use without a network.
  'Cache-Control': 'no-cache',
};

/** Half as good again as the quickest, at a tenth of a second for the whole app. */
const BROTLI = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } };

/**
 * Serves several folders on one port of this machine.
 *
 * @param {Record<string, string>} folders Folders by address: { '/': 'build/app', '/maps/': 'build/maps' }.
 *   Page addresses that are no files get the index.html of "/".
 * @param {{ port?: number, compresses?: boolean }} [options] Without a port a free one is taken. Who loads the app often
 *   and from this machine alone is better off without compression.
 * @returns {Promise<{ url: string, close(): Promise<void> }>}
 */
export async function serve(folders, { port = 0, compresses = true } = {}) {
  // The longest address first, so that "/maps/" comes before "/".
  const mounts = Object.entries(folders).sort(([a], [b]) => b.length - a.length);
  const server = createServer((request, response) => {
    if (!compresses) delete request.headers['accept-encoding'];
    answer(mounts, request, response).catch(error => {
      console.error(error);
      if (response.headersSent) response.destroy();
      else end(response, 500);
    });
  });
  await new Promise((done, fail) => {
    server.once('error', fail);
    server.listen(port, '127.0.0.1', done);
  });
  return {
    url: `http://localhost:${server.address().port}`,
    close: () =>
      new Promise(done => {
        server.close(() => done());
        server.closeAllConnections();
      }),
  };
}

async function answer(mounts, request, response) {
  if (request.method !== 'GET' && request.method !== 'HEAD')
    return end(response, 405, { Allow: 'GET, HEAD' });
  const file =
    (await findFile(mounts, request.url)) ?? (isPage(request) ? await findFile(mounts, '/index.html') : null);
  if (!file) return end(response, 404);

  const type = extname(file.path);
  const compressed =
    COMPRESSED.includes(type) && !request.headers.range && /\bbr\b/.test(request.headers['accept-encoding']);
  const tag = `"${file.size.toString(36)}-${Math.round(file.mtimeMs).toString(36)}${compressed ? '-br' : ''}"`;
  const headers = {
    ...HEADERS,
    'Content-Type': TYPES[type] ?? 'application/octet-stream',
    'Accept-Ranges': 'bytes',
    Vary: 'Accept-Encoding',
    ETag: tag,
  };
  if (request.headers['if-none-match'] === tag) return end(response, 304, headers);

  if (compressed) {
    response.writeHead(200, { ...headers, 'Content-Encoding': 'br' });
    if (request.method === 'HEAD') return response.end();
    return pipeline(createReadStream(file.path), createBrotliCompress(BROTLI), response, () => {});
  }

  const range = parseRange(request.headers.range, file.size);
  if (range === 'outside') return end(response, 416, { ...HEADERS, 'Content-Range': `bytes */${file.size}` });
  const [first, last] = range ?? [0, file.size - 1];
  headers['Content-Length'] = last - first + 1;
  if (range) headers['Content-Range'] = `bytes ${first}-${last}/${file.size}`;
  response.writeHead(range ? 206 : 200, headers);
  if (request.method === 'HEAD' || last < first) return response.end();
  // A browser that goes away in the middle is no error.
  pipeline(createReadStream(file.path, { start: first, end: last }), response, () => {});
}

/** Null: no such file, or an address that leads out of its folder. */
async function findFile(mounts, url) {
  const path = pathOf(url);
  const mount = mounts.find(([address]) => path?.startsWith(address));
  if (!path || !mount) return null;
  const folder = resolve(mount[1]);
  const wanted = resolve(folder, `.${sep}${path.slice(mount[0].length)}`);
  if (wanted !== folder && !wanted.startsWith(folder + sep)) return null;
  for (const candidate of [wanted, resolve(wanted, 'index.html')]) {
    const found = await stat(candidate).catch(() => null);
    if (found?.isFile()) return { path: candidate, size: found.size, mtimeMs: found.mtimeMs };
  }
  return null;
}

function pathOf(url) {
  try {
    const path = decodeURIComponent(url.split('?')[0]);
    return path.includes('\0') ? null : path;
  } catch {
    return null;
  }
}

function isPage(request) {
  return request.headers['sec-fetch-mode'] === 'navigate' || request.headers.accept?.startsWith('text/html');
}

/** One range of bytes; null for none or a form that a server may ignore. */
function parseRange(header, size) {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header ?? '');
  if (!match || (match[1] === '' && match[2] === '')) return null;
  const [, from, to] = match;
  const first = from === '' ? Math.max(0, size - Number(to)) : Number(from);
  const last = from === '' || to === '' ? size - 1 : Math.min(Number(to), size - 1);
  return first > last ? 'outside' : [first, last];
}

function end(response, status, headers = HEADERS) {
  response.writeHead(status, headers);
  response.end();
}
