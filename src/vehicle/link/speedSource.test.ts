import { expect, test } from 'vitest';
import { EngineStateMachine } from '../obd/engineState';
import { SimulatedTime } from '../virtualClock';
import { LinkFeed } from './feed';
import type { Line } from './line';
import { SpeedSource } from './speedSource';

/** The adapter is being polled, and the bus heard in between. */
const LINE = {
  run: {
    shadow: { status: { state: 'listening' } },
    poller: { isRunning: true, stats: { snapshot: () => null } },
  },
} as unknown as Line;

test.each([
  [0.2, undefined, true],
  [0.4, 0.4, true],
  [2.9, 2.9, true],
  [3.1, 3.1, false],
])('an OBD speed %d s after the last CAN speed', (afterS, told, speedFromCan) => {
  const time = new SimulatedTime();
  const feed = new LinkFeed(time, time.nowMs);
  const source = new SpeedSource(feed, LINE, new EngineStateMachine(() => {}));
  const at = (second: number) => ({ txUs: 0, rxUs: 0, tUs: second * 1e6, speedMps: 14, raw: 50 });
  source.pushCanSpeed(at(0));
  const speedsS: number[] = [];
  feed.speed.on(({ tUs }) => speedsS.push(tUs / 1e6));
  source.take(at(afterS));
  expect([speedsS[0], feed.snapshot.speedFromCan]).toEqual([told, speedFromCan]);
});
