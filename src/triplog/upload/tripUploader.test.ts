import { beforeEach, expect, test, vi } from 'vitest';
import { PlatformError } from '../../platform/errors';
import * as files from '../../platform/files';
import { fake as disk } from '../../platform/files.memory';
import { fake as http } from '../../platform/http.memory';
import { fake as keyValue, setText } from '../../platform/keyValue.memory';
import { kvStore } from '../../platform/kvStore';
import { fake as network } from '../../platform/network.memory';
import { fake as secure } from '../../platform/secure.memory';
import { createRecorderRig } from '../testing/recorderRig';
import { errorOf, sendLog } from './sendLog';
import { type Fault, UploadServer } from './testing/uploadServer';
import { TripUploader } from './tripUploader';
import * as transport from './uploadTransport';

const CODE = 'dufer-mokav-tinez';
const BASE_URL = 'https://upload.test';

beforeEach(() => {
  for (const fake of [disk, http, keyValue, network, secure]) fake.reset();
});

function startServer() {
  const server = new UploadServer({ dufermokavtinez: { name: 'anna' }, bebebbebebbebeb: { name: 'bohdan' } });
  http.serve(({ method, url, headers, body = '' }) => {
    const lower = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]);
    const answer = server.answer({
      method,
      path: url.slice(BASE_URL.length),
      headers: Object.fromEntries(lower),
      body: typeof body === 'string' ? new TextEncoder().encode(body) : body,
    });
    if (answer === 'cut') throw new PlatformError('network', 'no connection');
    return answer;
  });
  return server;
}

/** A phone with finished trips, and the server. */
function createPhone({ trips = 0 } = {}) {
  const server = startServer();
  const { recorder, pass } = createRecorderRig();
  const recordTrip = () => {
    recorder.manualStart();
    pass(1);
    recorder.manualStop();
  };
  for (let i = 0; i < trips; i++) recordTrip();
  const createUploader = () =>
    new TripUploader({
      ...transport,
      baseUrl: BASE_URL,
      store: kvStore,
      secrets: transport.uploadSecrets,
      now: () => 5,
      network: transport.networkKind,
      recorder: { getSnapshot: recorder.getSnapshot, tripUri: fileName => recorder.tripUri({ fileName }) },
      removeTrip(fileName) {
        const trip = recorder.getSnapshot().trips.find(trip => trip.fileName === fileName);
        if (trip) recorder.deleteTrip(trip.id);
      },
    });
  return { server, recorder, recordTrip, uploader: createUploader(), createUploader };
}

/** A phone with a connected tester and no upload begun. */
async function createTester({ trips = 0 } = {}) {
  const phone = createPhone();
  await phone.uploader.connect(CODE);
  await phone.uploader.run();
  for (let i = 0; i < trips; i++) phone.recordTrip();
  phone.server.requests.length = 0;
  return phone;
}

const onLog =
  (index: number, fault: ReturnType<Fault>): Fault =>
  ({ path }) =>
    path.startsWith('/logs') && index-- === 0 ? fault : null;

test('sends all trips, the oldest first, and deletes those that arrived', async () => {
  const { server, uploader, recorder } = createPhone({ trips: 3 });
  const [newest, middle, oldest] = recorder.getSnapshot().trips.map(({ fileName }) => fileName);
  const oldestBytes = files.readText(recorder.tripUri({ fileName: oldest }));
  server.fault = onLog(1, { status: 413, body: '{"error":"no room"}' });
  expect(await uploader.connect(CODE)).toBe('ok');
  await uploader.run();
  expect(server.requests).toEqual([
    'GET /me',
    `PUT /logs/${oldest}`,
    'GET /me',
    `PUT /logs/${middle}`,
    'GET /me',
    `PUT /logs/${newest}`,
    'GET /me',
  ]);
  expect([...server.logs.keys()]).toEqual([`logs/testers/anna/${oldest}`, `logs/testers/anna/${newest}`]);
  expect(new TextDecoder().decode(server.logs.get(`logs/testers/anna/${oldest}`))).toBe(oldestBytes);
  expect(recorder.getSnapshot().trips.map(({ fileName }) => fileName)).toEqual([middle]);
  expect(uploader.getSnapshot()).toEqual({
    name: 'anna',
    wifiOnly: true,
    status: 'idle',
    current: null,
    sentCount: 2,
    uploaded: {},
    refused: { [middle]: 'no room' },
    lastError: null,
  });
  expect(uploader.pending()).toEqual([]);
});

test.each<[string, string, Fault, string]>([
  ['not a code', 'malformed', () => null, 'dufer'],
  ['no connection', 'offline', () => 'cut', CODE],
  ['a wrong code', 'rejected', () => null, 'bebeb-bebeb-babab'],
  ['a broken server', 'failed', () => ({ status: 500, body: '' }), CODE],
  ['a login page', 'failed', () => ({ status: 200, body: '<html>' }), CODE],
])('connecting with %s is "%s"', async (_, result, fault, code) => {
  const { server, uploader } = createPhone();
  server.fault = fault;
  expect(await uploader.connect(code)).toBe(result);
  expect([uploader.getSnapshot().name, await transport.uploadSecrets.get()]).toEqual([null, null]);
});

test('nothing is stored before the tester agrees', async () => {
  const { uploader } = createPhone();
  const confirm = vi.fn(() => false);
  expect(await uploader.connect(CODE, confirm)).toBe('cancelled');
  expect(confirm).toHaveBeenCalledWith('anna');
  expect(await transport.uploadSecrets.get()).toBeNull();
});

test.each<[string, ReturnType<Fault>, object]>([
  ['a cut connection', 'cut', { status: 'error', lastError: 'no connection' }],
  ['a broken server', { status: 500, body: 'oops' }, { status: 'error', lastError: '500 oops' }],
  ['a revoked code', { status: 401, body: '' }, { status: 'codeRejected', lastError: null }],
])('%s ends the pass and keeps the trips', async (_, fault, snapshot) => {
  const { server, uploader, recorder } = await createTester({ trips: 3 });
  server.fault = onLog(1, fault);
  await uploader.run();
  expect(server.requests).toHaveLength(3);
  expect(uploader.getSnapshot()).toMatchObject({ ...snapshot, current: null, sentCount: 1 });
  expect(recorder.getSnapshot().trips).toHaveLength(2);
  await uploader.run();
  expect(recorder.getSnapshot().trips).toHaveLength('lastError' in snapshot && snapshot.lastError ? 0 : 2);
});

test.each<[string, Fault]>([
  ['a login page', () => ({ status: 200, body: '<html>Welcome to our hotel</html>' })],
  ['a login page for logs alone', ({ path }) => (path === '/me' ? null : { status: 200, body: '<html>' })],
  ['a proxy that takes anything', ({ path }) => ({ status: path === '/me' ? 407 : 201, body: '' })],
  ['a proxy that refuses', () => ({ status: 400, body: 'Bad request' })],
  [
    'another server of ours',
    ({ path }) => (path === '/me' ? null : { status: 201, body: '{}', redirected: true }),
  ],
])('%s does not cost the phone its copy', async (_, fault) => {
  const { server, uploader, recorder } = await createTester({ trips: 1 });
  server.fault = fault;
  await uploader.run();
  expect(uploader.getSnapshot()).toMatchObject({ status: 'error', sentCount: 0, uploaded: {}, refused: {} });
  server.fault = () => null;
  await uploader.run();
  expect([server.logs.size, recorder.getSnapshot().trips]).toEqual([1, []]);
});

test('a log whose answer was lost counts as sent, and stays on the phone', async () => {
  const { server, uploader, recorder } = await createTester({ trips: 2 });
  const [newest, oldest] = recorder.getSnapshot().trips.map(({ fileName }) => fileName);
  server.logs.set(`logs/testers/anna/${oldest}`, new Uint8Array());
  await uploader.run();
  expect(uploader.getSnapshot()).toMatchObject({ status: 'idle', uploaded: { [oldest]: 5 }, refused: {} });
  expect(recorder.getSnapshot().trips.map(({ fileName }) => fileName)).toEqual([oldest]);
  expect([uploader.pending(), server.logs.has(`logs/testers/anna/${newest}`)]).toEqual([[], true]);
});

test('waits for a network, and for Wi-Fi unless told otherwise', async () => {
  const { uploader, recorder } = await createTester({ trips: 1 });
  network.set({ connected: false, type: 'none' });
  await uploader.run();
  expect(uploader.getSnapshot().status).toBe('offline');
  network.set({ connected: true, type: 'cellular' });
  await uploader.run();
  expect(uploader.getSnapshot().status).toBe('waitingWifi');
  uploader.setWifiOnly(false);
  await uploader.run();
  expect([uploader.getSnapshot().status, recorder.getSnapshot().trips]).toEqual(['idle', []]);
});

test('Wi-Fi only, turned off while a pass gets ready, holds it up no longer', async () => {
  const { uploader, recorder } = await createTester({ trips: 1 });
  network.set({ connected: true, type: 'cellular' });
  vi.spyOn(transport.uploadSecrets, 'get').mockImplementationOnce(async () => {
    uploader.setWifiOnly(false);
    return 'dufermokavtinez';
  });
  await uploader.run();
  expect([uploader.getSnapshot().status, recorder.getSnapshot().trips]).toEqual(['idle', []]);
});

/** Does something while the first log is on its way. */
const whileSending = (act: () => void): Fault => {
  let isFirst = true;
  return ({ path }) => {
    if (path.startsWith('/logs') && isFirst) {
      isFirst = false;
      act();
    }
    return null;
  };
};

test('asked during a pass, it adds one more', async () => {
  const { server, uploader, recordTrip } = await createTester({ trips: 1 });
  const asked: Promise<void>[] = [];
  server.fault = whileSending(() => {
    recordTrip();
    for (let i = 0; i < 3; i++) asked.push(uploader.run());
  });
  let rests = 0;
  uploader.subscribe(() => {
    if (uploader.getSnapshot().status === 'idle') rests++;
  });
  const running = uploader.run();
  await running;
  expect(asked.map(run => run === running)).toEqual([true, true, true]);
  expect([server.logs.size, rests]).toEqual([2, 2]);
});

test('a run that fails does not keep the next one from starting', async () => {
  const { uploader, recorder } = await createTester({ trips: 1 });
  secure.fail(new Error('locked'));
  await expect(uploader.run()).rejects.toThrow('locked');
  expect(uploader.getSnapshot()).toMatchObject({ status: 'error', lastError: 'locked' });
  secure.fail(null);
  await uploader.run();
  expect(recorder.getSnapshot().trips).toEqual([]);
});

test('disconnected while a trip is sent: that one still arrives', async () => {
  const { server, uploader } = await createTester({ trips: 2 });
  let left: Promise<void> | undefined;
  server.fault = whileSending(() => {
    left = uploader.disconnect();
  });
  await uploader.run();
  await left;
  expect(uploader.getSnapshot()).toMatchObject({ name: null, status: 'off', current: null, sentCount: 1 });
  expect([server.logs.size, await transport.uploadSecrets.get()]).toEqual([1, null]);
});

test('what one tester left is sent as the next one', async () => {
  const { server, uploader } = await createTester({ trips: 2 });
  let changed: Promise<unknown> | undefined;
  server.fault = whileSending(() => {
    changed = uploader.disconnect();
    changed = Promise.all([changed, uploader.connect('bebeb-bebeb-bebeb')]);
  });
  await uploader.run();
  await changed;
  await uploader.run();
  expect(uploader.getSnapshot()).toMatchObject({ name: 'bohdan', status: 'idle', sentCount: 2 });
  expect([...server.logs.keys()].map(key => key.split('/')[2])).toEqual(['anna', 'bohdan']);
});

test('a tester may get another name on the server', async () => {
  const { server, uploader, recorder } = await createTester({ trips: 2 });
  server.testers.dufermokavtinez.name = 'anna-2';
  await uploader.run();
  expect(uploader.getSnapshot()).toMatchObject({ name: 'anna-2', status: 'idle', sentCount: 2 });
  expect(recorder.getSnapshot().trips).toEqual([]);
});

test('remembers refusals, but tries again what was once too large', async () => {
  const { server, uploader, recorder, createUploader } = await createTester({ trips: 2 });
  const [small, large] = recorder.getSnapshot().trips.map(({ fileName }) => fileName);
  server.fault = ({ path }) =>
    path === '/me' ? null : { status: 400, body: path.includes(large) ? '{"error":"too large"}' : 'odd' };
  await uploader.run();
  const restarted = createUploader();
  expect(restarted.getSnapshot()).toMatchObject({
    name: 'anna',
    status: 'idle',
    refused: { [small]: 'odd' },
  });
  expect(restarted.pending()).toEqual([large]);

  // A folder that cannot be listed looks empty.
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  files.remove('file:///documents/trips');
  files.writeText('file:///documents/trips', 'a file in the way');
  recorder.refresh();
  restarted.setWifiOnly(true);
  expect(restarted.getSnapshot().refused).toEqual({ [small]: 'odd' });
  warning.mockRestore();
});

test.each(['{"a":1}', '[5]', '{"name":5,"uploaded":null,"refused":{"a.ulg":5}}'])(
  'starts with %s as what it stored',
  async stored => {
    const { createUploader, recorder } = createPhone({ trips: 1 });
    keyValue.reset();
    setText('trip-upload', stored);
    const uploader = createUploader();
    await uploader.connect(CODE);
    await uploader.run();
    expect([uploader.getSnapshot().sentCount, recorder.getSnapshot().trips]).toEqual([1, []]);
  },
);

test('a large log goes in parts', async () => {
  const server = startServer();
  const fileName = '20250314-071502_k7m2qp.ulg';
  const size = 123_456_789;
  const sent: [string, unknown][] = [];
  const log = { baseUrl: BASE_URL, fileName, uri: 'file:///log', code: 'dufermokavtinez' };
  const answer = await sendLog(
    {
      ...transport,
      sizeOf: () => size,
      putPart: async (url, { offset, length }, headers) => {
        sent.push([url, [offset, length, headers['X-Log-Size']]]);
        return { status: 200, body: `[${offset}]` };
      },
      post: async (url, headers, body) => {
        sent.push([url, body ?? headers['X-Log-Size']]);
        return { status: 201, body: '{"uploadId":"a/b+c"}' };
      },
    },
    log,
  );
  const url = `${BASE_URL}/logs/${fileName}/parts`;
  expect(sent).toEqual([
    [url, '123456789'],
    [`${url}/1?upload=a%2Fb%2Bc`, [0, 50_000_000, '123456789']],
    [`${url}/2?upload=a%2Fb%2Bc`, [50_000_000, 50_000_000, '123456789']],
    [`${url}/3?upload=a%2Fb%2Bc`, [100_000_000, 23_456_789, '123456789']],
    [`${url}/done?upload=a%2Fb%2Bc`, '{"parts":[[0],[50000000],[100000000]]}'],
  ]);
  expect(answer.status).toBe(201);

  server.fault = () => ({ status: 401, body: '' });
  expect((await sendLog({ ...transport, sizeOf: () => size }, log)).status).toBe(401);
  expect(server.requests).toHaveLength(1);
});

test('a part is a stretch of the file, and its copy never stays', async () => {
  const server = startServer();
  const file = 'file:///documents/log';
  files.writeText(file, '0123456789');
  server.fault = ({ body }) => ({ status: 200, body: new TextDecoder().decode(body) });
  const part = { file, offset: 3, length: 4 };
  expect((await transport.putPart(`${BASE_URL}/part`, part, {})).body).toBe('3456');
  await expect(transport.putPart(`${BASE_URL}/part`, { ...part, offset: 8 }, {})).rejects.toThrow(
    'short read at 10 of file:///documents/log',
  );
  server.fault = () => 'cut';
  await expect(transport.putPart(`${BASE_URL}/part`, part, {})).rejects.toThrow('no connection');
  expect(files.list(files.cacheUri)).toEqual([]);
});

test('names from elsewhere cannot change where a log goes', async () => {
  const server = startServer();
  files.writeText('file:///documents/log', 'log');
  const log = { baseUrl: BASE_URL, uri: 'file:///documents/log', code: 'dufermokavtinez' };
  await sendLog(transport, { ...log, fileName: '../me?x=#1 2.ulg' });
  expect(server.requests).toEqual(['PUT /logs/..%2Fme%3Fx%3D%231%202.ulg']);
});

test.each([
  ['{"error":"too large"}', 'too large'],
  ['{"error":{"code":7}}', '{"code":7}'],
  ['[1]', '[1]'],
  ['x'.repeat(300), 'x'.repeat(200)],
])('the reason in %s', (body, reason) => {
  expect(errorOf({ body })).toBe(reason);
});
