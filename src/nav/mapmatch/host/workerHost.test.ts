import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it, vi } from 'vitest';
import type { ByteReader } from './fileSource';
import { inProcessLink } from './inProcessLink';
import type { NavInput, RoadGraphEntry } from './navigatorHost';
import type { NavigatorLink, NavMessage, NavReply } from './protocol';
import type { NavigatorSnapshot } from './snapshot';
import { nodeLink } from './testing/nodeLink';
import { CENTRE, followHere, openTown, sampleDrive, TOWN, timeless } from './testing/sampleDrive';
import { WorkerNavigatorHost } from './workerHost';

const folder = mkdtempSync(join(tmpdir(), 'navigator-'));
const path = join(folder, 'town.graph.bin');
writeFileSync(path, TOWN.bytes);
afterAll(() => rmSync(folder, { recursive: true }));

const town: RoadGraphEntry = { key: 'town:1', graph: openTown(), file: { path, centre: CENTRE } };

describe('the same drive gives the same snapshots as in this thread', () => {
  const drive = sampleDrive();
  const expected = followHere(drive);

  async function throughLink(link: NavigatorLink) {
    const snapshots: NavigatorSnapshot[] = [];
    link.onReply(({ snapshot }) => snapshots.push(timeless(snapshot!)));
    const error = vi.fn();
    const remote = new WorkerNavigatorHost(link, { nowMs: () => 0, error });
    remote.create({}, 'engine-running');
    remote.setRoadGraph(town);
    const fixes = await Promise.all(
      drive.map(
        batch =>
          new Promise(done => {
            const applied: unknown[] = [];
            remote.feed(
              batch,
              (...fix) => applied.push(fix),
              () => done(applied),
            );
          }),
      ),
    );
    expect(error).not.toHaveBeenCalled();
    return snapshots.map((snapshot, i) => ({ fixes: fixes[i], snapshot }));
  }

  it('by messages', async () => {
    expect(expected.at(-1)?.snapshot).toMatchObject({ mode: 'dr', trust: 'TRUSTED' });
    expect(await throughLink(inProcessLink(fakeFiles({ [path]: TOWN.bytes })))).toEqual(expected);
  });

  it('in a thread of its own', async () => {
    const link = nodeLink();
    try {
      expect(await throughLink(link)).toEqual(expected);
    } finally {
      await link.stop();
    }
  });
});

function fakeFiles(files: Record<string, Uint8Array>): ByteReader & { open: ReturnType<typeof vi.fn> } {
  const handles: (Uint8Array | null)[] = [];
  const bytesOf = (handle: number) => {
    const bytes = handles[handle];
    if (!bytes) throw new Error(`file ${handle} is closed`);
    return bytes;
  };
  return {
    open: vi.fn((name: string) => {
      if (!files[name]) throw new Error(`no file ${name}`);
      return handles.push(files[name]) - 1;
    }),
    size: handle => bytesOf(handle).length,
    read: (handle, offset, length) => bytesOf(handle).slice(offset, offset + length).buffer as ArrayBuffer,
    close(handle) {
      handles[handle] = null;
    },
  };
}

describe('WorkerNavigatorHost', () => {
  /** A link whose replies wait until the test lets them through. */
  function slowLink(files: ByteReader) {
    const inner = inProcessLink(files);
    const posted: NavMessage[] = [];
    const waiting: NavReply[] = [];
    const listeners: ((reply: NavReply) => void)[] = [];
    inner.onReply(reply => waiting.push(reply));
    const link: NavigatorLink = {
      post(message) {
        posted.push(message);
        inner.post(message);
      },
      onReply: listener => listeners.push(listener),
    };
    const deliver = () => {
      for (const reply of waiting.splice(0)) for (const listener of listeners) listener(reply);
    };
    return { link, posted, deliver };
  }

  function start(files = fakeFiles({ [path]: TOWN.bytes, broken: TOWN.bytes.slice(0, 70) })) {
    const error = vi.fn();
    const clock = { nowMs: 0 };
    const { link, posted, deliver } = slowLink(files);
    const host = new WorkerNavigatorHost(link, { nowMs: () => clock.nowMs, error });
    host.create({}, 'unknown');
    return { host, posted, deliver, files, error, clock };
  }

  const pose = { ...CENTRE, headingRad: 0, posSigmaM: 5, headingSigmaRad: 0.05 };
  const fix: NavInput = { tUs: 2e6, fix: { tUs: 2e6, ...CENTRE, hAccM: 8, speedMps: 0 } };

  it('lets no answer of an older navigator speak for the new one', () => {
    const { host, deliver } = start();
    expect(host.nav?.mode).toBe('none');
    const heard: unknown[] = [];
    host.startFromPose(pose, yes => heard.push(yes));
    host.feed(
      [fix],
      () => heard.push('fix'),
      () => heard.push('done'),
    );
    host.create({}, 'unknown');
    deliver();
    expect(heard).toEqual([false, 'done']);
    expect(host.nav?.mode).toBe('none');
    host.startFromPose(pose, yes => heard.push(yes));
    deliver();
    expect([heard.at(-1), host.nav?.mode]).toEqual([true, 'dr']);
  });

  it('opens a road graph once, and goes on without roads when the next one is damaged', () => {
    const { host, deliver, files, error } = start();
    host.setRoadGraph(town);
    host.create({}, 'unknown');
    host.setRoadGraph(town);
    host.feed([fix], vi.fn(), vi.fn());
    deliver();
    expect(files.open).toHaveBeenCalledOnce();
    expect(host.nav?.estimate()).toHaveProperty('mapMatch');

    host.setRoadGraph({ ...town, key: 'town:2', file: { path: 'broken', centre: CENTRE } });
    deliver();
    expect(error).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^nav worker: .*\n/));
    expect(host.nav?.estimate()).toMatchObject({ mode: 'anchored' });
    expect(host.nav?.estimate()).not.toHaveProperty('mapMatch');
  });

  it('refuses a road graph without a file, and keeps the old one', () => {
    const { host, posted, error } = start();
    host.setRoadGraph({ key: 'lesson' });
    expect(error).toHaveBeenCalledWith('nav worker: the road graph lesson has no file to open');
    expect(posted.map(message => message.kind)).toEqual(['create']);
  });

  it('brings particles only while somebody looks at them', () => {
    const { host, posted, deliver, clock } = start();
    host.setRoadGraph(town);
    host.startFromPose(pose, () => {});
    deliver();
    const look = (atMs: number) => {
      clock.nowMs = atMs;
      host.feed([], vi.fn(), vi.fn());
      deliver();
      return posted.at(-1);
    };
    expect(look(0)).toMatchObject({ particles: false });
    expect(host.nav?.mapMatchParticles(20)).toEqual([]);
    expect(look(1999)).toMatchObject({ particles: true });
    expect(host.nav?.mapMatchParticles(20)).toHaveLength(20);
    expect(look(3999)).toMatchObject({ particles: false });
  });
});
