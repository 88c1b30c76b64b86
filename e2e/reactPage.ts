import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

/** Builds a test page the way the app's own bundler reads the code: react-native's parts as parts of a page. */
export async function buildReactPage(entry: string, folder: string): Promise<void> {
  await build({
    entryPoints: { page: entry },
    bundle: true,
    format: 'iife',
    outdir: folder,
    jsx: 'automatic',
    alias: { 'react-native': 'react-native-web' },
    mainFields: ['browser', 'module', 'main'],
    resolveExtensions: ['.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.js', '.json'],
    // The router's files are written for a bundler that takes all of this.
    loader: { '.js': 'jsx', '.png': 'dataurl' },
    define: {
      __DEV__: 'false',
      'process.env': '{}',
      'process.env.NODE_ENV': '"production"',
      'process.env.EXPO_OS': '"web"',
    },
    logLevel: 'warning',
  });
  const html = `<!DOCTYPE html><link rel="icon" href="data:,"><body><div id="root"></div>
    <script src="/page.js"></script></body>`;
  writeFileSync(join(folder, 'index.html'), html);
}
