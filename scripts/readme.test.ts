import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';

const readmes = ['src', 'maps', 'bench'].flatMap(folder =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(path => path.endsWith('README.md'))
    .map(path => join(folder, path)),
);

it.each(['README.md', ...readmes])('%s names only files that are there', readme => {
  const text = readFileSync(readme, 'utf8');
  const isIn = (path: string, ...folders: string[]) => folders.some(folder => existsSync(join(folder, path)));
  const links = Array.from(text.matchAll(/\]\((?![a-z]+:)([^)#]+)/g), ([, path]) => path);
  const named = Array.from(text.matchAll(/`([\w.-]+\/[\w./-]+\.(?:tsx?|mjs))`/g), ([, path]) => path);
  const missing = [
    ...links.filter(path => !isIn(path, dirname(readme))),
    ...named.filter(path => !isIn(path, dirname(readme), '.', 'src')),
  ];
  expect(missing).toEqual([]);
});
