// Node's own modules only.
import { createHash } from 'node:crypto';

/** The page's own scripts, not those that it loads. */
const INLINE = /<script>([\s\S]*?)<\/script>/g;
const LOADED = /<script src="(\/[^"]+)"(?: defer)?><\/script>/g;
const CHARSET = '<meta charset="utf-8" />';

/**
 * Makes an exported page show how far it has loaded, and call nobody but the app's own address and the given servers.
 *
 * @param {string} html
 * @param {{ sizes: Record<string, number>, servers: string[] }} build The bytes of the build's files by their address,
 *   and the origins of other servers.
 */
export function finishPage(html, { sizes, servers }) {
  const scripts = [...html.matchAll(LOADED)].map(([, address]) => [address, sizes[address]]);
  const sum = files => files.reduce((bytes, [, size]) => bytes + size, 0);
  const parts = { scripts, othersBytes: sum(Object.entries(sizes)) - sum(scripts) };
  return addMeta(html.replace(LOADED, ''), 'name="parts"', JSON.stringify(parts)).replace(
    CHARSET,
    // Before all that it is to hold.
    () => `${CHARSET}${meta('http-equiv="Content-Security-Policy"', policy(html, servers))}`,
  );
}

/** Adds an entry to the page's head. */
export function addMeta(html, name, content) {
  return html.replace('</head>', () => `${meta(name, content)}</head>`);
}

/**
 * A map's style comes from a server and names further addresses: without this, whoever writes it could learn where the
 * driver looks. Workers begin as parts of the page and are held by it, too.
 */
function policy(html, servers) {
  const hashes = [...html.matchAll(INLINE)].map(([, code]) => `'sha256-${sha256(code)}'`);
  return Object.entries({
    'default-src': ["'self'"],
    'script-src': ["'self'", "'wasm-unsafe-eval'", 'blob:', ...hashes],
    'worker-src': ["'self'", 'blob:'],
    'connect-src': ["'self'", 'blob:', 'data:', ...servers],
    'img-src': ["'self'", 'blob:', 'data:'],
    'media-src': ["'self'", 'blob:'],
    'font-src': ["'self'", 'data:'],
    // The libraries write their styles into the page while it runs.
    'style-src': ["'self'", "'unsafe-inline'"],
    'object-src': ["'none'"],
    'base-uri': ["'none'"],
    'form-action': ["'none'"],
  })
    .map(([name, sources]) => [name, ...sources].join(' '))
    .join('; ');
}

const meta = (name, content) => `<meta ${name} content="${escapeAttribute(content)}" />`;

function sha256(text) {
  return createHash('sha256').update(text).digest('base64');
}

function escapeAttribute(text) {
  return text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
}
