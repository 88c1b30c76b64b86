import { expect, test } from 'vitest';
import { wheelSpeeds } from '../../../devtools/emulator/mazdaFrames';
import { Rng } from '../../../nav/mapmatch/particles/rng';
import { fieldKeys } from '../profiles/foundSpeed';
import { SpeedFieldFinder } from './speedFieldFinder';

interface Message {
  id: number;
  /** The data for the wheels' speeds in km/h. */
  data(wheels: number[], random: Rng): number[];
}

/** Drives through a town until the finder has decided; undefined when it never does. */
function search(messages: Message[], seed: number) {
  const random = new Rng(seed);
  const finder = new SpeedFieldFinder(messages.map(({ id }) => id));
  const tyres = [0, 1, 2, 3].map(() => 1 + 0.004 * random.gauss());
  let [kph, targetKph, yaw, targetYaw] = [0, 0, 0, 0];
  for (let step = 0; step < 90_000; step++) {
    const tUs = step * 20_000;
    if (step % 1000 === 0) targetKph = random.uniform() < 0.25 ? 0 : 15 + 70 * random.uniform();
    // Gentle turns: the wheels differ so little that bytes of two neighbours pass for a field.
    if (step % 250 === 0) targetYaw = (0.1 * (random.uniform() - 0.5)) / (1 + kph / 30);
    kph = Math.max(0, kph + Math.min(0.07, Math.max(-0.11, targetKph - kph)));
    yaw += 0.05 * (targetYaw - yaw);
    const wheels = wheelSpeeds(kph, yaw).map((wheel, i) => Math.max(0, wheel * tyres[i]));
    for (const { id, data } of messages) finder.addFrame(id, tUs, data(wheels, random));
    if (step % 25 !== 0) continue;
    finder.addObd(tUs, Math.round(kph));
    const verdict = finder.judge();
    if (verdict) return verdict.found;
  }
  return undefined;
}

/** Four wheels in fields of that width; the bits above are noise. */
const wheelMessage = (endian: string, bits: number, kphPerCount: number): Message => ({
  id: 0x1d0,
  data: (wheels, random) =>
    wheels.flatMap(kph => {
      const word = random.index(2 ** (16 - bits)) * 2 ** bits + Math.round(kph / kphPerCount);
      const bytes = [word >> 8, word & 0xff];
      return endian === 'be' ? bytes : bytes.reverse();
    }),
});

test.each([
  ['be', 16, 0.01],
  ['be', 12, 0.07],
  ['le', 16, 0.01],
  ['le', 12, 0.07],
])('finds four wheels (%s, %i bits of %d km/h) in any drive', (endian, bits, kphPerCount) => {
  for (let seed = 1; seed <= 5; seed++) {
    const found = search([wheelMessage(endian, bits, kphPerCount)], seed);
    const places = found && fieldKeys(found).map(key => key.slice(0, key.indexOf('s')));
    expect(places, `seed ${seed}`).toEqual([0, 2, 4, 6].map(byte => `b${byte}${endian}${bits}`));
    expect(found!.fields[0].kphPerCount / kphPerCount).toBeCloseTo(1, 1);
    // The car also creeps along while OBD still says 0.
    expect(new Set(found!.fields.map(({ offset }) => offset))).toEqual(new Set([0]));
  }
});

test('passes over counters and what only resembles a speed, and takes its time for a single field', () => {
  let count = 0;
  const counter: Message = { id: 1, data: () => [++count >> 8, count & 0xff, 0, 0] };
  const squared: Message = {
    id: 2,
    data: ([kph]) => [Math.round(kph ** 2) >> 8, Math.round(kph ** 2) & 0xff],
  };
  const speed: Message = {
    id: 3,
    data: ([kph]) => [0, Math.round(kph * 20) >> 8, Math.round(kph * 20) & 0xff],
  };
  expect(search([counter], 1)).toBeNull();
  expect(search([counter, squared], 2)).toBeNull();
  const found = search([counter, squared, speed], 3);
  expect(found).toMatchObject({ id: 3, fields: [{ byte: 1, endian: 'be' }] });
  expect(found!.pairs).toBeGreaterThanOrEqual(360);
});
