/*
 * Checks what is left of a recording when the process dies without warning. The recorder script is
 * bundled once, then several simulated phones run it side by side, each in its own folder, and
 * kill it repeatedly. Afterwards a fresh recorder opens the folder, and the files are compared
 * with what the killed processes had printed.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { openStorage } from './testing/nodeDisk';
import { readLog } from './testing/readLog';
import { createRecorderRig } from './testing/recorderRig';
import { createTripFiles } from './tripFiles';

const PHONES = 5;
const KILLS_EACH = 5;
const DAY_MS = 24 * 3600_000;

/** Runs the recorder in a process of its own, kills it, and gives what it had told last. */
async function recordUntilKilled(script: string, folder: string, startMs: number, afterMs: number) {
  const recorder = spawn(process.execPath, [script, folder, String(startMs)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let told = '';
  recorder.stdout.on('data', chunk => {
    // The clock for the kill starts with the first output, so at least something has been told by
    // then. Later chunks find told filled and set no second timer.
    if (!told) setTimeout(() => recorder.kill('SIGKILL'), afterMs);
    told += chunk;
  });
  // Unlike exit, close waits until the output has been read to its end.
  await new Promise(resolve => recorder.once('close', resolve));
  // The piece after the last line break is empty or a line cut short, so the one before it is the
  // last whole line.
  const [fileName, second] = told.split('\n').at(-2)!.split(' ');
  return { fileName, second: Number(second), afterMs };
}

async function checkPhone(script: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'vurov-'));
  try {
    const killed = [];
    // One after the other in the same folder, so each run starts on what the killed one before it
    // left.
    for (let day = 0; day < KILLS_EACH; day++) {
      killed.push(await recordUntilKilled(script, folder, day * DAY_MS, Math.random() * 150));
    }
    const { files, settings } = openStorage(folder);
    const { recorder } = createRecorderRig({ files: createTripFiles(files), store: settings });
    const { trips } = recorder.getSnapshot();
    for (const { fileName, second, afterMs } of killed) {
      const file = files.openRead(recorder.tripUri({ fileName }));
      const { lines } = await readLog(file.read(0, file.size));
      const when = `${fileName}, killed after ${afterMs} ms`;
      // Lines count from 0: whoever told second 7 must have left at least 8 lines.
      expect(lines.length, when).toBeGreaterThan(second);
      expect(lines, when).toEqual(lines.map((_, i) => `info 5: ${i}`));
      expect(trips.find(trip => trip.fileName === fileName)?.bytes, when).toBe(file.size);
    }
    // No file without its trip, and no trip without its file.
    expect(trips).toHaveLength(createTripFiles(files).list().length);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

test('a killed app loses no more than the last second of a drive', async () => {
  const workshop = mkdtempSync(join(tmpdir(), 'vurov-'));
  try {
    const script = join(workshop, 'recorder.mjs');
    // With .memory.ts first, an import that has such a variant gets it instead of the plain .ts
    // module.
    await build({
      entryPoints: [join(import.meta.dirname, 'testing/killedRecorder.ts')],
      resolveExtensions: ['.memory.ts', '.ts', '.js'],
      bundle: true,
      platform: 'node',
      format: 'esm',
      outfile: script,
      logLevel: 'error',
    });
    await Promise.all(Array.from({ length: PHONES }, () => checkPhone(script)));
  } finally {
    rmSync(workshop, { recursive: true });
  }
});
