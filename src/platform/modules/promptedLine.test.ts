import { expect, it } from 'vitest';
import { PromptedLine } from './promptedLine';

it.each([
  [['410D32\r\r>'], '410D32\r\r>', ''],
  [['410D', '32\r\r>\r>'], '410D32\r\r>', '\r>'],
  // The second prompt of the answer before comes first.
  [['\r>', '410D32\r\r>'], '\r>410D32\r\r>', ''],
  [['\r>410D32\r\r>'], '\r>410D32\r\r>', ''],
])('finds the answer in %j', async (packets, answer, unasked) => {
  let other = '';
  const line = new PromptedLine({
    nowUs: () => 0,
    after: () => () => {},
    write: async () => {},
    onText: text => {
      other += text;
    },
  });
  const reply = line.transact('010D', 1000);
  for (const packet of packets) line.receive(packet);
  line.drop('no answer');
  expect(await reply).toMatchObject({ raw: answer, status: 'ok' });
  expect(other).toBe(unasked);
});
