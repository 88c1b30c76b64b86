import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';

it.each(['README.md', 'maps/README.md', 'maps/style/README.md'])(
  '%s names only files that are there',
  readme => {
    const named = readFileSync(readme, 'utf8').matchAll(/`([\w.-]+\/[\w./-]+\.(?:tsx?|mjs))`/g);
    const folders = [dirname(readme), '.', 'src'];
    const missing = Array.from(named, ([, path]) => path).filter(
      path => !folders.some(folder => existsSync(join(folder, path))),
    );
    expect(missing).toEqual([]);
  },
);
