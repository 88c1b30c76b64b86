/** The vehicle link beside what real adapters send: one core must keep up a hundred times over. */

import { STN_PROFILE } from '../src/devtools/emulator/emulatorProfiles';
import { driveWith } from '../src/devtools/emulator/linkRig';
import { MAZDA_BROADCAST } from '../src/devtools/emulator/mazdaFrames';
import { TelemetryReporter } from '../src/services/reports/telemetryReporter';
import type { LinkSnapshot } from '../src/vehicle/link/linkSnapshot';
import { CanMonitorCollector } from '../src/vehicle/monitor/collector';
import { table } from './table';

/** CAN frames a second that get through each kind of link. */
const LINKS = { 'BLE adapter': 150, 'other adapters': 400 };

const LINES = 100_000;
const PIECE_S = 0.02;
const DRIVE_MIN = 10;
const SNAPSHOTS_PER_S = 10;

export default async function vehicle(): Promise<void> {
  const linesPerS = Math.max(...[1, 2, 3].map(readMonitorText));
  table(
    `Reading ${LINES.toLocaleString('en')} lines of the CAN monitor in pieces of ${PIECE_S * 1000} ms`,
    Object.entries(LINKS).map(([link, framesPerS]) => ({
      link,
      'frames a second': framesPerS,
      'read a second': Math.round(linesPerS).toLocaleString('en'),
      'as fast as they come': times(linesPerS / framesPerS),
    })),
  );

  const { frames, polls, tookS, snapshot } = await drive();
  table(`${DRIVE_MIN} minutes with an emulated STN adapter: session, polls and CAN between them`, [
    {
      polls,
      'CAN frames': frames,
      took: `${tookS.toFixed(2)} s`,
      'as fast as the drive': times((DRIVE_MIN * 60) / tookS),
    },
  ]);

  const snapshotUs = Math.min(...[1, 2, 3].map(() => telemetry(snapshot)));
  table(`Telemetry of ${SNAPSHOTS_PER_S} link snapshots a second`, [
    {
      'a snapshot': `${snapshotUs.toFixed(3)} µs`,
      'of one core': `${((100 * SNAPSHOTS_PER_S * snapshotUs) / 1e6).toFixed(5)} %`,
    },
  ]);
}

/** Microseconds a snapshot, over a day of them with the figures that go out each minute. */
function telemetry(snapshot: LinkSnapshot): number {
  let sent = 0;
  const send = () => sent++;
  let nowMs = 0;
  const reporter = new TelemetryReporter({
    sink: { count: send, gauge: send, distribution: send },
    nowMs: () => nowMs,
  });
  const snapshots = 86_400 * SNAPSHOTS_PER_S;
  const startMs = performance.now();
  for (let i = 0; i < snapshots; i++) {
    nowMs += 1000 / SNAPSHOTS_PER_S;
    reporter.onLink(snapshot);
  }
  const tookMs = performance.now() - startMs;
  if (sent !== 3 * 24 * 60) throw new Error(`${sent} figures went out in a day`);
  return (1000 * tookMs) / snapshots;
}

/** Lines a second. */
function readMonitorText(): number {
  const line = '215 27 10 27 10 27 10 27 10\r';
  const piece = line.repeat(LINKS['other adapters'] * PIECE_S);
  const pieces = (LINES * line.length) / piece.length;
  // A radio cuts lines anywhere.
  const [head, tail] = [piece.slice(0, 100), piece.slice(100)];
  let heard = 0;
  const collector = new CanMonitorCollector(3, ({ data }) => {
    heard += data.length;
  });
  const startMs = performance.now();
  for (let i = 0; i < pieces; i++) collector.push(i === 0 ? head : tail + head, i * PIECE_S * 1e6);
  collector.push(tail, LINES);
  const tookS = (performance.now() - startMs) / 1000;
  if (heard !== 8 * LINES) throw new Error(`${heard / 8} of ${LINES} frames were read`);
  return LINES / tookS;
}

async function drive() {
  const { link, time } = await driveWith({ ...STN_PROFILE, broadcast: MAZDA_BROADCAST });
  link.setCanShadow(MAZDA_BROADCAST.map(({ id }) => id));
  let frames = 0;
  let polls = 0;
  link.onCanFrames(heard => {
    frames += heard.length;
  });
  link.onSpeed(() => polls++);
  const startMs = performance.now();
  await time.run(DRIVE_MIN * 60_000);
  const tookS = (performance.now() - startMs) / 1000;
  const snapshot = link.getSnapshot();
  if (snapshot.link !== 'polling') throw new Error('the emulated drive ended early');
  return { frames, polls, tookS, snapshot };
}

const times = (ratio: number) => `${Math.round(ratio).toLocaleString('en')} ×`;
