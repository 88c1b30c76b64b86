import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, it } from 'vitest';

const files = ['docs', 'src', 'maps', 'bench', 'e2e', 'scripts'].flatMap(folder =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(path => join(folder, path)),
);
const names = new Set(files.map(path => basename(path)));
const pages = files.filter(path => path.endsWith('.md'));

it.each(['README.md', ...pages])('%s names only files that are there', readme => {
  const text = readFileSync(readme, 'utf8');
  const isIn = (path: string, ...folders: string[]) => folders.some(folder => existsSync(join(folder, path)));
  const links = Array.from(text.matchAll(/\]\((?![a-z]+:)([^)#]+)/g), ([, path]) => path);
  const named = Array.from(text.matchAll(/`([\w./-]+\.(?:tsx?|mjs))`/g), ([, path]) => path);
  const missing = [
    ...links.filter(path => !isIn(path, dirname(readme))),
    ...named.filter(path => !names.has(path) && !isIn(path, dirname(readme), '.', 'src')),
  ];
  expect(missing).toEqual([]);
});
