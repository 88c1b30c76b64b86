import { expect, test } from 'vitest';
import { createClock, Waits } from './linkClock';
import { SimulatedTime, VirtualClock } from './virtualClock';

test('waits end early, all at once and for good', async () => {
  const waits = new Waits(createClock(() => 0));
  const all = Promise.all([waits.sleep(60_000), waits.sleep(60_000)]);
  waits.end();
  await all;
  await waits.sleep(60_000);
});

test('a virtual clock moves with the one who sleeps', async () => {
  const clock = new VirtualClock();
  await clock.sleep(20);
  await clock.sleep(-5);
  clock.advance(1);
  expect(clock.nowUs()).toBe(1_021_000);
});

test('simulated time wakes overlapping sleepers in their order', async () => {
  const time = new SimulatedTime(0);
  const log: string[] = [];
  const walk = async (name: string, stepMs: number, steps: number) => {
    for (let i = 0; i < steps; i++) {
      await time.sleep(stepMs);
      log.push(`${name}${time.nowUs() / 1000}`);
    }
  };
  void walk('a', 30, 3);
  void walk('b', 20, 4);
  const stop = time.every(45, () => log.push('tick'));
  await time.run(80);
  stop();
  await time.run(100);
  expect(log.join(' ')).toBe('b20 a30 b40 tick a60 b60 b80 a90');
  await expect(time.until(() => false, 1000, 'nothing')).rejects.toThrow(
    'nothing did not come within 1000 ms',
  );
});
