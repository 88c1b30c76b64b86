import { beforeEach, expect, it } from 'vitest';
import { call, fake, sizeOf } from '../files.memory';
import { openTexts } from './textJournal';

const FILE = 'file:///keyValue';
beforeEach(fake.reset);

it('keeps every text over a restart, also behind a record that was cut', () => {
  const texts = openTexts(call, FILE);
  texts.set('speed', '{"over":10}');
  texts.set('name', 'Дім\nі "робота" \ud800');
  texts.set('speed', '{"over":20}');
  const bytes = call('readFile', '/keyValue');
  call('writeFile', '/keyValue', bytes.subarray(0, bytes.length - 3));

  fake.restart();
  const cut = openTexts(call, FILE);
  expect([cut.get('speed'), cut.get('name'), cut.get('nothing')]).toEqual([
    '{"over":10}',
    'Дім\nі "робота" \ud800',
    null,
  ]);
  cut.set('speed', '{"over":30}');

  fake.restart();
  expect(openTexts(call, FILE).get('speed')).toBe('{"over":30}');
});

it('stays small under many changes', () => {
  const texts = openTexts(call, FILE);
  texts.set('kept', 'since the start');
  for (let i = 0; i < 3000; i++) texts.set('position', `${i}`.padStart(1000));
  expect(sizeOf(FILE)).toBeLessThan(300_000);
  fake.restart();
  const reopened = openTexts(call, FILE);
  expect([reopened.get('position')?.trim(), reopened.get('kept')]).toEqual(['2999', 'since the start']);
});

it('reports a full disk and keeps the text before', () => {
  const texts = openTexts(call, FILE);
  texts.set('a', 'old');
  fake.setFreeBytes(0);
  expect(() => texts.set('a', 'new')).toThrow('no space left');
  expect(texts.get('a')).toBe('old');
});
