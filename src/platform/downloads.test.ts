import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { download, fake, transfer, transferFrom } from './downloads.memory';
import * as files from './files.memory';

const URL = 'http://maps/odesa.pmtiles';
const FILE = `${files.documentsUri}/odesa.part`;
const MAP = Uint8Array.from({ length: 50_000 }, (_, i) => (i * 31) % 251);
const stored = () => (files.exists(FILE) ? new Uint8Array(files.call('readFile', files.pathOf(FILE))) : null);

beforeEach(() => {
  fake.reset();
  files.fake.reset();
});
afterEach(() => {
  vi.useRealTimers();
});

describe('a transfer', () => {
  it('goes on behind a broken connection, in a later run of the app too', async () => {
    fake.serve(URL, MAP, { cutAfter: 20_000 });
    const first = transfer(URL, FILE);
    await expect(first.start()).rejects.toMatchObject({ kind: 'network' });
    expect([first.state, files.sizeOf(FILE)]).toEqual(['failed', 20_000]);

    const record = JSON.parse(JSON.stringify(first.resumeRecord()));
    files.fake.restart();
    fake.serve(URL, MAP);
    const reports: number[] = [];
    const second = transferFrom(record, { onProgress: bytes => reports.push(bytes) });
    expect(await second.resume()).toBe(FILE);
    expect(second.state).toBe('done');
    expect(fake.calls.map(call => call.from)).toEqual([0, 20_000]);
    expect(reports.at(-1)).toBe(MAP.length);
    expect(stored()).toEqual(MAP);
  });

  it('tells how far it is though the clock was set back', async () => {
    vi.useFakeTimers({ toFake: ['Date', 'performance'] });
    fake.serve(URL, MAP);
    const reports = new Set<number>();
    const onProgress = (bytes: number) => {
      reports.add(bytes);
      vi.setSystemTime(Date.now() - 3_600_000);
      vi.advanceTimersByTime(1000);
    };
    await transfer(URL, FILE, { onProgress }).start();
    expect([...reports]).toEqual([16_384, 32_768, 49_152, MAP.length]);
  });

  it('pauses, tells how far it is and goes on', async () => {
    fake.serve(URL, MAP, { cutAfter: 30_000, hangs: true });
    const paused = transfer(URL, FILE);
    const end = paused.start();
    await vi.waitFor(() => expect(files.sizeOf(FILE)).toBe(30_000));
    paused.pause();
    expect([paused.state, await end, paused.resumeRecord().resumeData]).toEqual(['paused', null, '30000']);
    fake.serve(URL, MAP);
    expect(await paused.resume()).toBe(FILE);
    expect(stored()).toEqual(MAP);
  });

  it('starts over when the server sends the whole file again', async () => {
    files.writeText(FILE, 'x'.repeat(1000));
    fake.serve(URL, MAP, { status: 200 });
    await transferFrom({ url: URL, fileUri: FILE, isFolder: false, resumeData: '1000' }).resume();
    expect(stored()).toEqual(MAP);
  });

  it.each([
    ['more than there is on the disk', '5000'],
    ['no number', 'base64=='],
  ])('refuses resume data that is %s', async (_name, resumeData) => {
    files.writeText(FILE, 'x'.repeat(1000));
    fake.serve(URL, MAP);
    const resumed = transferFrom({ url: URL, fileUri: FILE, isFolder: false, resumeData }).resume();
    await expect(resumed).rejects.toMatchObject({
      kind: 'resume',
      message: expect.stringContaining('resume data'),
    });
  });

  it('does not put the end of another file behind the beginning of the old one', async () => {
    files.writeText(FILE, 'x'.repeat(1000));
    fake.serve(URL, MAP);
    const record = { url: URL, fileUri: FILE, isFolder: false, resumeData: '1000' } as const;
    const resumed = transferFrom(record, { size: MAP.length + 1 }).resume();
    await expect(resumed).rejects.toMatchObject({ kind: 'changed' });
    expect(files.sizeOf(FILE)).toBe(1000);
  });

  it('is not complete before all bytes are here, though the server never told how many there are', async () => {
    fake.serve(URL, MAP.subarray(0, 1000), { isEndless: true });
    await expect(transfer(URL, FILE, { size: MAP.length }).start()).rejects.toMatchObject({
      kind: 'network',
    });
  });

  it('gives a silent connection up after a minute', async () => {
    vi.useFakeTimers();
    fake.serve(URL, MAP, { cutAfter: 10, hangs: true });
    const end = expect(transfer(URL, FILE).start()).rejects.toMatchObject({ kind: 'timeout' });
    await vi.advanceTimersByTimeAsync(61_000);
    await end;
  });
});

describe('a download', () => {
  it.each([
    ['a missing file', { status: 404 }, { kind: 'http', status: 404, message: 'HTTP 404' }],
    ['a broken connection', { cutAfter: 1000 }, { kind: 'network' }],
  ])('keeps the old file after %s', async (_name, faults, error) => {
    files.writeText(FILE, 'old');
    fake.serve(URL, MAP, faults);
    await expect(download(URL, FILE)).rejects.toMatchObject(error);
    expect(files.readText(FILE)).toBe('old');
  });

  it('reports a full disk and takes no space', async () => {
    files.fake.setFreeBytes(20_000);
    fake.serve(URL, MAP);
    const before = files.freeBytes();
    await expect(download(URL, FILE)).rejects.toMatchObject({ kind: 'space' });
    expect(files.exists(FILE)).toBe(false);
    expect(files.freeBytes()).toBe(before);
  });

  it('gives null after an abort', async () => {
    fake.serve(URL, MAP, { cutAfter: 10, hangs: true });
    const abort = new AbortController();
    const end = download(URL, FILE, { signal: abort.signal });
    await vi.waitFor(() => expect(fake.calls).toHaveLength(1));
    abort.abort();
    expect(await end).toBeNull();
    expect(files.exists(FILE)).toBe(false);
  });
});

it.each([
  ['a large file', () => transfer(URL, FILE).start()],
  ['a small one', () => download(URL, FILE)],
])('%s that has arrived survives a power cut', async (_, fetchMap) => {
  fake.serve(URL, MAP);
  await fetchMap();
  expect(files.fake.isFlushed(FILE)).toBe(true);
});
