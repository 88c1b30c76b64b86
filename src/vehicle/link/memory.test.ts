/*
 * Checks how the memory tells cars apart and how it copes with stored lists that are damaged or
 * hold unknown fields. The clock stands at 0 throughout, so the expected order of cars comes from
 * their place in the list and not from their times.
 */
import { expect, test } from 'vitest';
import { memoryStore } from '../../platform/kvStore';
import { LinkMemory } from './memory';

/**
 * Cars met one after another, each as its VIN ("-": not read), protocol and ECUs. Gives how the last one was identified,
 * and the cars remembered then.
 */
function meet(cars: string): string {
  const memory = new LinkMemory(memoryStore(), () => 0);
  let last = '';
  for (const car of cars.split(' ')) {
    // "A6ab" is VIN "A" on protocol 6 with the build ["a", "b"]; "-6v" has no VIN and the build
    // ["v"].
    const [vin, protocol] = [car[0] === '-' ? null : car[0], Number(car[1])];
    const reading = { vin, protocol: null, supportedPids01: [], speedEcu: null, build: [...car.slice(2)] };
    const identified = memory.identifyCar(reading, protocol);
    last = `${identified.vin ?? '-'} ${identified.vinSource ?? 'unknown'}`;
  }
  const remembered = memory.cars().map(({ vin, protocolNumber }) => `${vin ?? '-'}${protocolNumber}`);
  return `${last}: ${remembered.join(' ')}`;
}

// In the second row the list is C7 B6 A6 when "-6" arrives; B is the first on protocol 6, so it is
// taken and moves to the front. In the last row the ninth car pushes out A, as eight are kept.
test.each([
  ['A6 B7 A6', 'A read: A6 B7'],
  ['A6 B6 C7 -6', 'B remembered: B6 C7 A6'],
  ['A6 -7', '- unknown: -7 A6'],
  ['A6 -7 B7', 'B read: B7 A6'],
  ['-5 B7', 'B read: B7 -5'],
  ['A6ab -6v A6ab -6v', '- unknown: -6 A6'],
  ['A6ab -6v A6ab -6b', 'A remembered: A6 -6'],
  ['A6 B6 C6 D6 E6 F6 G6 H6 I6', 'I read: I6 H6 G6 F6 E6 D6 C6 B6'],
])('after the cars %s', (cars, expected) => {
  expect(meet(cars)).toBe(expected);
});

test.each(['true', '{}', '[null]', '[{', '[{"id":5}]', '[{"id":"A"}]'])(
  'the damaged lists %s are as good as empty',
  text => {
    const memory = new LinkMemory(
      memoryStore(new Map(['vehicleLink.adapters', 'vehicleLink.cars'].map(key => [key, text]))),
      () => 0,
    );
    expect([memory.adapters(), memory.cars(), memory.adapter('A')]).toEqual([[], [], undefined]);
  },
);

test('what can be used of a list is used, and stays as another build wrote it', () => {
  const adapter = { id: 'A', transport: 'ble', name: 'OBDII', lastVerifiedAt: 7, colour: 'red' };
  const texts = new Map([
    ['vehicleLink.adapters', JSON.stringify([{ id: 5 }, { ...adapter, gatt: 'ffe0' }])],
  ]);
  const memory = new LinkMemory(memoryStore(texts), () => 0);
  memory.patchAdapter('A', { protocolNumber: 6 });
  // The patch rewrites the whole list: the entry without a text id and the malformed `gatt` are
  // gone, while the unknown `colour` survives.
  expect(JSON.parse(texts.get('vehicleLink.adapters')!)).toEqual([{ ...adapter, protocolNumber: 6 }]);
});
