import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { type BuildOptions, build, type Plugin } from 'esbuild';
import type { Page } from 'playwright-core';
import { writeServiceWorker } from '../scripts/serviceWorker.mjs';

declare global {
  /** Undefined until the page's file has run, and false until what it shows is drawn. */
  var isStarted: boolean | undefined;
}

/** Waits until the page can be used; needed again after `reload`. */
export async function started(page: Page): Promise<Page> {
  await page.waitForFunction(() => globalThis.isStarted);
  return page;
}

/** For tests with servers or profiles of their own. The message is the page's title, and what an update tells. */
export async function buildPage(
  name: string,
  folder: string,
  { message, twins }: { message?: string; twins?: string[] } = {},
): Promise<void> {
  const { metafile } = await bundle({
    plugins: [ONLY_WHAT_IS_TESTED, standIn(twins)],
    stdin: { contents: startOf(name), resolveDir: '.', sourcefile: 'start.ts', loader: 'ts' },
    outfile: join(folder, 'page.js'),
    metafile: true,
  });
  const workers = workersBeside(Object.keys(metafile!.inputs));
  if (workers.length > 0) await bundle({ entryPoints: workers, entryNames: '[name]', outdir: folder });
  const html = readFileSync('public/index.html', 'utf8')
    .replace('%WEB_TITLE%', message ?? name)
    .replace(/<link .*>/g, '')
    .replace('</head>', '<link rel="icon" href="data:," /></head>')
    .replace('</body>', `<script>${NAME_WORKERS}</script><script src="/page.js"></script></body>`);
  writeFileSync(join(folder, 'index.html'), html);
  // The tests' own servers; "127.0.0.1" stands for a foreign one.
  writeServiceWorker(folder, { message, servers: ['http://localhost:*'] });
}

/** As the app does: nothing of the page loads before the device is ready. */
const startOf = (name: string) => `
  import { start } from './src/platform/start';
  start({ readAtOnce: { texts: /(\\.json|\\/[^/.]+)$/, tables: /\\.(bin|pmtiles)$/ } }).then(async () => {
    await import('./e2e/${name}.page');
    globalThis.isStarted ??= true;
    const root = document.querySelector('#root');
    // An empty page would soon say that the app has not loaded.
    if (isStarted && !root.hasChildNodes()) root.textContent = '…';
  });`;

/** Reads the code the way the app's own bundler does: react-native's parts as parts of a page. */
function bundle(options: BuildOptions) {
  return build({
    bundle: true,
    publicPath: '/',
    format: 'iife',
    jsx: 'automatic',
    logLevel: 'warning',
    alias: { 'react-native': 'react-native-web' },
    mainFields: ['browser', 'module', 'main'],
    resolveExtensions: ['.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.js', '.json'],
    // The router's files are written for a bundler that takes all of this.
    loader: { '.js': 'jsx', '.png': 'file', '.ttf': 'dataurl', '.mp3': 'file' },
    outbase: '.',
    assetNames: '[dir]/[name]-[hash]',
    define: {
      __DEV__: 'false',
      global: 'globalThis',
      'process.env': '{}',
      'process.env.NODE_ENV': '"production"',
      'process.env.EXPO_OS': '"web"',
    },
    plugins: [ONLY_WHAT_IS_TESTED],
    ...options,
  });
}

/** The app loads the libraries of all its screens while it starts. */
const ONLY_WHAT_IS_TESTED: Plugin = {
  name: 'only what is tested',
  setup({ onResolve }) {
    onResolve({ filter: /^\.\/libraries$/ }, () => ({ path: resolve('src/platform/libraries.ts') }));
  },
};

/** Gives the page the in-memory twins of these platform modules, so that it does what no browser can. */
const standIn = (twins: string[] = []): Plugin => ({
  name: 'twins',
  setup({ onResolve }) {
    const modules = new Map(twins.map(name => [resolve('src/platform', name), `${name}.memory.ts`]));
    onResolve({ filter: /^\./ }, ({ resolveDir, path }) => {
      const twin = modules.get(resolve(resolveDir, path));
      return twin ? { path: resolve('src/platform', twin) } : undefined;
    });
  },
});

/**
 * The app's bundler finds the workers by the code that starts them; here they lie beside the page, whatever its path.
 * As there, they begin as a part of the page, whose policy then holds them, too. The map brings its worker itself.
 */
const NAME_WORKERS = `
  const Plain = Worker;
  Worker = class extends Plain {
    constructor(url, options) {
      const own = /[^/]+\\.worker$/.exec(url);
      const address = JSON.stringify(own ? location.origin + '/' + own[0] + '.js' : String(url));
      super(URL.createObjectURL(new Blob(['importScripts(', address, ')'])), options);
    }
  };`;

function workersBeside(files: string[]): string[] {
  const starting = files.filter(
    file => /^(src|e2e)\//.test(file) && readFileSync(file, 'utf8').includes('new Worker('),
  );
  return starting.flatMap(file => {
    const folder = dirname(file);
    const workers = readdirSync(folder).filter(name => name.endsWith('.worker.ts'));
    return workers.map(name => join(folder, name));
  });
}
