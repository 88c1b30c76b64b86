import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { serve } from './serve.mjs';

const folder = mkdtempSync(join(tmpdir(), 'serve-'));
let server: Awaited<ReturnType<typeof serve>>;

beforeAll(async () => {
  for (const name of ['app', 'maps']) mkdirSync(join(folder, name));
  writeFileSync(join(folder, 'app/index.html'), 'the app');
  writeFileSync(join(folder, 'app/app.js'), 'the script');
  writeFileSync(join(folder, 'maps/odesa.pmtiles'), '0123456789');
  writeFileSync(join(folder, 'secret'), 'secret');
  server = await serve({ '/': join(folder, 'app'), '/maps/': join(folder, 'maps') });
});
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/** Sends the path as it stands; `fetch` would tidy it up first. */
function request(path: string, headers: Record<string, string>) {
  return new Promise<unknown[]>(resolve => {
    get({ port: new URL(server.url).port, host: '127.0.0.1', path, headers }, async answer => {
      const body = Buffer.concat(await answer.toArray()).toString();
      resolve([answer.statusCode, body, answer.headers['content-range']]);
    });
  });
}

const page = { accept: 'text/html' };

it('sends scripts compressed, and maps as they are', async () => {
  const encodings = ['/app.js', '/maps/odesa.pmtiles'].map(async path => {
    // As a browser asks, which unpacks the answer by itself.
    const answer = await fetch(server.url + path, { headers: { 'accept-encoding': 'gzip, deflate, br' } });
    return [answer.headers.get('content-encoding'), await answer.text()];
  });
  expect(await Promise.all(encodings)).toEqual([
    ['br', 'the script'],
    [null, '0123456789'],
  ]);
});

it.each<[string, Record<string, string>, unknown[]]>([
  ['/', {}, [200, 'the app', undefined]],
  ['/place?at=1,2', page, [200, 'the app', undefined]],
  ['/nothing.js', {}, [404, '', undefined]],
  ['/maps/odesa.pmtiles', {}, [200, '0123456789', undefined]],
  ['/maps/odesa.pmtiles', { range: 'bytes=2-4' }, [206, '234', 'bytes 2-4/10']],
  ['/maps/odesa.pmtiles', { range: 'bytes=7-' }, [206, '789', 'bytes 7-9/10']],
  ['/maps/odesa.pmtiles', { range: 'bytes=-3' }, [206, '789', 'bytes 7-9/10']],
  ['/maps/odesa.pmtiles', { range: 'bytes=10-' }, [416, '', 'bytes */10']],
  ['/../secret', {}, [404, '', undefined]],
  ['/maps/..%2f..%2fsecret', {}, [404, '', undefined]],
  ['/%zz', {}, [404, '', undefined]],
])('answers %s %o', async (path, headers, expected) => {
  expect(await request(path, headers)).toEqual(expected);
});
