/*
 * Runs the platform layer in a real browser and checks it from the outside: requests as another
 * server receives them, bytes as the database holds them, failures by their kind. Each test opens
 * the test page and reaches the layer there through the global platform. Functions given to
 * evaluate or addInitScript run in the page, where they can't see the test's variables, so values
 * such as a server's address go in as arguments. Tests that need another origin start a server of
 * their own and close it.
 */
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it } from 'vitest';
import { started } from './buildPage';
import { testPage } from './testPage';

const app = testPage('platform');

/**
 * One request as the server saw it. A header that did not come is undefined.
 */
interface Received {
  line: string;
  cacheControl?: string;
  referer?: string;
  body: Buffer;
}

/** A server of another origin that allows what the app's servers must allow, and no more. */
async function serveElsewhere(status: number) {
  const received: Received[] = [];
  const read = async (request: IncomingMessage) => Buffer.concat(await request.toArray());
  const other = createServer(async (request, response) => {
    const { method, url, headers } = request;
    // Reads the body to its end before answering, so that an upload is recorded whole.
    const body = await read(request);
    // The address after /moved: /moved/me leads to /me, while /me gives undefined and gets the
    // plain status. A preflight is never redirected, because browsers refuse that.
    const movedTo = method === 'OPTIONS' ? undefined : /^\/moved(.*)/.exec(url ?? '')?.[1];
    const { 'cache-control': cacheControl, referer } = headers;
    // Preflights stay out of the list, so the tests can take its entries by position.
    if (method !== 'OPTIONS') received.push({ line: `${method} ${url}`, cacheControl, referer, body });
    // A 307 makes the browser repeat the same method and body at the new address; after a 302 a
    // POST would go on as a GET.
    response.writeHead(method === 'OPTIONS' ? 204 : movedTo ? 307 : status, {
      ...(movedTo && { Location: movedTo }),
      'Access-Control-Allow-Origin': headers.origin,
      'Access-Control-Allow-Methods': 'GET, POST, PUT',
      'Access-Control-Allow-Headers': 'Authorization, Content-Type, X-Log-Size, Range',
    });
    response.end(method === 'OPTIONS' ? undefined : 'прийнято');
  });
  // Port 0 lets the system pick a free one, so the address is known only once the server listens.
  await new Promise<void>(done => other.listen(0, '127.0.0.1', done));
  return {
    received,
    url: `http://localhost:${(other.address() as AddressInfo).port}`,
    close: () => other.close(),
  };
}

it('sends requests and files to another origin, and its own address to nobody', async () => {
  const other = await serveElsewhere(409);
  // The page's own address holds a position, which must not go out as a referer.
  const page = await app.open({ path: '/place?at=46.48,30.72' });
  const answers = await page.evaluate(async url => {
    const { files, http } = platform;
    const trip = `${files.documentsUri}/trip.ulg`;
    const writer = files.openWrite(trip);
    writer.write(new Uint8Array(3_000_000).fill(200));
    writer.close();
    return [
      await http.get(`${url}/me`, { headers: { Authorization: 'Bearer code', 'cache-control': 'no-cache' } }),
      await http.post(`${url}/parts`, { 'Content-Type': 'application/json', 'X-Log-Size': '3' }, '{"a":"ї"}'),
      await http.putFile(`${url}/logs/trip.ulg`, trip, { Authorization: 'Bearer code' }),
    ];
  }, other.url);
  // A 409 is an answer like any other: the calls resolve with status and body instead of
  // rejecting.
  expect(answers).toEqual(Array(3).fill({ status: 409, body: 'прийнято' }));
  const [get, post, put] = other.received;
  // This server does not allow cache-control as a header of the page's own. The browser sends
  // max-age=0 itself when a fetch asks to revalidate, and that needs no permission.
  expect([get.line, get.cacheControl]).toEqual(['GET /me', 'max-age=0']);
  expect([post.line, post.body.toString()]).toEqual(['POST /parts', '{"a":"ї"}']);
  expect([put.line, put.body.length, put.body.every(byte => byte === 200)]).toEqual([
    'PUT /logs/trip.ulg',
    3_000_000,
    true,
  ]);
  expect(other.received.filter(request => request.referer?.includes('46.48'))).toEqual([]);

  const redirected = await page.evaluate(async url => {
    const { files, http } = platform;
    const trip = `${files.documentsUri}/trip.ulg`;
    return [await http.get(url), await http.post(url, {}), await http.putFile(url, trip, {})];
  }, `${other.url}/moved/me`);
  // Each request went to /moved/me first and then to /me, where the 409 comes from.
  expect(redirected).toEqual(Array(3).fill({ status: 409, body: 'прийнято', redirected: true }));

  // From here on nothing listens at that address, so requests to it fail as network.
  other.close();
  const kinds = await page.evaluate(async url => {
    const { files, http } = platform;
    const abort = new AbortController();
    // Aborted before the request is made: the kind must be abort, although the server is gone as
    // well.
    abort.abort();
    // In the order of the kinds expected below. The page's script is longer than 1000 bytes and so
    // fails on its limit; the last two differ only in whether the file to send exists.
    const requests = [
      http.get(url),
      http.get(url, { signal: abort.signal }),
      http.get('/page.js', { maxBytes: 1000 }),
      http.putFile(url, `${files.documentsUri}/trip.ulg`, {}),
      http.putFile(url, `${files.documentsUri}/missing`, {}),
    ];
    // Turns success into text, too, so a request that wrongly went through shows up in the list.
    return Promise.all(requests.map(request => request.then(String, error => error.kind)));
  }, `${other.url}/me`);
  expect(kinds).toEqual(['network', 'abort', 'failed', 'network', 'missing']);
});

it('calls only the servers that the build names, and follows them to no other', async () => {
  const calls: string[] = [];
  const other = createServer(({ headers, url }, response) => {
    // Notes the host without its port, then the path, as in localhost/page.
    calls.push(`${headers.host?.split(':')[0]}${url}`);
    const { port } = other.address() as AddressInfo;
    response.writeHead(302, {
      'Access-Control-Allow-Origin': '*',
      Location: `http://127.0.0.1:${port}/redirected`,
    });
    response.end();
  });
  await new Promise<void>(done => other.listen(0, '127.0.0.1', done));
  const page = await app.open();
  const kinds = await page.evaluate(
    port => {
      const { downloads, files, http } = platform;
      const file = `${files.documentsUri}/map`;
      // Two hosts with two calls each make four, one from http and one from downloads.
      const calls = ['localhost', '127.0.0.1'].flatMap(host => [
        http.get(`http://${host}:${port}/page`),
        downloads.download(`http://${host}:${port}/worker`, file),
      ]);
      return Promise.all(calls.map(call => call.then(String, error => error.kind)));
    },
    (other.address() as AddressInfo).port,
  );
  expect(kinds).toEqual(Array(4).fill('network'));
  expect(calls.sort()).toEqual(['localhost/page', 'localhost/worker']);
  other.close();
});

it('knows which phone it is when the app starts', async () => {
  // Makes the browser take half a second to tell its model, so details read too early would lack
  // it. The third argument of setTimeout is what resolve gets.
  const onPixel = () => {
    const { prototype } = (globalThis as unknown as { NavigatorUAData: { prototype: object } })
      .NavigatorUAData;
    const answer = { model: 'Pixel 7', platformVersion: '14' };
    Object.assign(prototype, {
      getHighEntropyValues: () => new Promise(resolve => setTimeout(resolve, 500, answer)),
    });
  };
  // The init script runs before the page's own scripts, so the layer finds the replaced method
  // from the start.
  const page = await app.open({ before: page => page.addInitScript(onPixel) });
  const details = await page.evaluate(() => platform.deviceDetails);
  expect(details).toEqual({ model: 'Pixel 7', osVersion: '14' });
});

it('hears of each change between light and dark while a busy screen keeps asking', async () => {
  const page = await app.open();
  // Without a delay the interval asks as often as the browser lets it. Such asking must not use up
  // the news of a change.
  await page.evaluate(() => setInterval(platform.getColorScheme));
  const dress = () => page.evaluate(() => document.documentElement.style.colorScheme);
  // Goes back and forth twice, so a listener that hears only the first change fails.
  for (const colorScheme of ['dark', 'light', 'dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme });
    await expect.poll(dress).toBe(colorScheme);
  }
});

it('keeps the display on from the first touch where the browser wants one for that', async () => {
  const wantTouch = () => {
    const { request } = WakeLock.prototype;
    WakeLock.prototype.request = async function (type) {
      // window.event is set only while an event is being handled, so a request passes only when
      // made straight from a click.
      if (window.event?.type !== 'click') throw new DOMException('no touch', 'NotAllowedError');
      document.title = 'awake';
      // Goes on to the browser's own method with the wake lock object it was called on.
      return request.call(this, type);
    };
  };
  const page = await app.open({ before: page => page.addInitScript(wantTouch) });
  // The void keeps evaluate from waiting for a result: the touch comes only afterwards.
  await page.evaluate(() => void platform.keepAwake());
  await page.mouse.click(5, 5);
  await expect.poll(() => page.title()).toBe('awake');
});

it('tells why the second runtime has ended', async () => {
  const page = await app.open();
  const reasons = await page.evaluate(() => {
    // Without a name the page takes its default worker, which fails on the message. The other
    // one's script does not exist.
    const failureOf = (file?: string) =>
      new Promise<string>(resolve => {
        const runtime = platform.startRuntime(file);
        // Listens before posting, so that the failure can't come first.
        runtime.onFailure(resolve);
        runtime.post('fail');
      });
    return Promise.all([failureOf(), failureOf('missing.worker')]);
  });
  expect(reasons).toEqual([
    expect.stringContaining('out of tune'),
    expect.stringContaining('did not arrive'),
  ]);
});

it('keeps a packaged asset as a file', async () => {
  const page = await app.open();
  const found = await page.evaluate(async () => {
    const { files } = platform;
    // The bundler gives a picture's address with its size.
    const file = await files.assetFile({ uri: '/page.js', width: 40, height: 40 });
    // A missing asset rejects with its status and is not kept as a file.
    const missing = await files.assetFile('/missing.mp3').catch(error => [error.kind, error.status]);
    const kept = new TextDecoder().decode(await files.readAsync(file!, 0, Infinity));
    return [kept === (await (await fetch('/page.js')).text()), missing];
  });
  expect(found).toEqual([true, ['http', 404]]);
});

it('reports faults and logs, but never where the user is', async () => {
  const service = await serveElsewhere(200);
  const page = await app.open({ path: '/place?at=46.48,30.72' });
  await page.evaluate(dsn => {
    const { reports } = platform;
    // Scrubs that change nothing: if the position stays out of the reports, these functions did
    // not take it out.
    const pass = (value: object) => value;
    const scrubs = { scrubEvent: pass, scrubBreadcrumb: pass, scrubLog: pass };
    reports.start({ dsn, enabled: true, environment: 'test', ...scrubs });
    reports.setTags({ car: 'mazda' });
    reports.breadcrumb({ category: 'map', message: 'crumb' });
    reports.message('a message', 'warning');
    reports.log.info('a log line');
    reports.count('trips', 3);
    // Thrown from a timer, the error belongs to nobody and reaches the page as uncaught, while
    // evaluate itself goes through.
    setTimeout(() => {
      throw new Error('not caught');
    });
  }, service.url.replace('//', '//key@').concat('/1'));
  // All bodies as one text, because the parts may come in different requests and in any order.
  const sent = () => service.received.map(({ body }) => body.toString()).join('\n');
  const arrives = (part: string) => expect.poll(sent).toContain(part);
  await arrives('a message');
  await page.evaluate(() => console.warn('from the console'));
  for (const part of ['mazda', 'crumb', 'a log line', 'trips', 'not caught', 'from the console'])
    await arrives(part);
  // Checked after the parts have arrived; with nothing sent yet it would prove nothing.
  expect(sent()).not.toContain('46.48');
  service.close();
});

it('keeps secrets over a reload, and only encrypted', async () => {
  const page = await app.open();
  await page.evaluate(async () => {
    const { secure } = platform;
    // At once, when there is no key yet.
    await Promise.all([secure.setSecret('code', 'kyiv-2024'), secure.setSecret('other', 'gone')]);
    await secure.removeSecret('other');
  });
  // Drops all that the page had in memory, so the secret must come from storage.
  await page.reload();
  const secrets = await (await started(page)).evaluate(async () => {
    const { secure } = platform;
    return [await secure.getSecret('code'), await secure.getSecret('other')];
  });
  expect(secrets).toEqual(['kyiv-2024', null]);

  // Reads the database directly, past the layer, to see what really lies there.
  const stored = await page.evaluate(async () => {
    const opening = indexedDB.open('vurov-secrets');
    await new Promise(done => {
      opening.onsuccess = done;
    });
    const reading = opening.result.transaction('secrets').objectStore('secrets').getAll();
    await new Promise(done => {
      reading.onsuccess = done;
    });
    // One character for each byte, so that plain letters among the encrypted bytes would show.
    return reading.result.map(({ bytes }) => new TextDecoder('latin1').decode(bytes));
  });
  // The removed secret has left no record behind.
  expect(stored).toHaveLength(1);
  expect(stored[0]).not.toContain('kyiv');
});
