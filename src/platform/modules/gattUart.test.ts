import { expect, test } from 'vitest';
import { type GattDump, selectUartCandidates, type UartProfile } from './gattUart';

const PROFILES: UartProfile[] = [
  { id: 'known', service: 'FFF0', notify: 'FFF1', write: 'FFF2' },
  { id: 'open', service: 'BEEF' },
];
const OWN = '6e400001-b5a3-f393-e0a9-e50e24dcca9e';

/** "FFF0: FFF1 n, FFF2 w" and so on: n notify, i indicate, w write, W write without response. */
function dump(...services: string[]): GattDump {
  const words = { n: 'notify', i: 'indicate', w: 'write', W: 'writeWithoutResponse' } as const;
  return services.map(service => {
    const [uuid, rest = ''] = service.split(': ');
    const characteristics = rest.split(', ').map(text => {
      const [id, letters = ''] = text.split(' ');
      return { uuid: id, properties: [...letters].map(letter => words[letter as keyof typeof words]) };
    });
    return { uuid, characteristics };
  });
}

test.each([
  [
    'a known profile by its characteristics',
    dump('0000fff0-0000-1000-8000-00805f9b34fb: fff2 w, fff1 n'),
    'known FFF0 FFF1 FFF2',
  ],
  ['an open profile by its properties', dump('BEEF: 1 n, 2 W, 3 i'), 'open BEEF 1 2'],
  ['a known profile without its characteristics', dump('FFF0: AAA1 n, AAA2 w'), 'heuristic FFF0 AAA1 AAA2'],
  ['one characteristic for both ways', dump(`${OWN}: 7 nW`), `heuristic ${OWN.toUpperCase()} 7 7`],
  ['no service that everybody has', dump('180A: 1 n, 2 w', '1826: 1 n, 2 w'), ''],
  ['18F0, though it looks like one', dump('18F0: 1 n, 2 w'), 'heuristic 18F0 1 2'],
  ['nothing ambiguous', dump(`${OWN}: 1 n, 2 n, 3 w`), ''],
  [
    'known before look-alikes',
    dump(`${OWN}: 7 nW`, 'FFF0: FFF1 n, FFF2 w'),
    `known FFF0 FFF1 FFF2, heuristic ${OWN.toUpperCase()} 7 7`,
  ],
])('picks %s', (_, services, expected) => {
  const found = selectUartCandidates(services, PROFILES);
  const texts = found.map(({ profileId, service, notify, write }) =>
    [profileId, service, notify, write].join(' '),
  );
  expect(texts.join(', ')).toBe(expected);
});
