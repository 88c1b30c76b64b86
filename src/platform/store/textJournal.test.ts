import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { call, fake } from '../files.memory';
import { joined } from './bytes';
import { openTexts } from './textJournal';

const FILE = '/keyValue';

beforeEach(fake.reset);
afterEach(() => void vi.restoreAllMocks());

it('keeps every text over a restart, also behind a record that was cut', () => {
  const texts = openTexts(call, FILE);
  texts.set('speed', '{"over":10}');
  texts.set('name', 'Дім\nі "робота" \ud800');
  texts.set('speed', '{"over":20}');
  const bytes = call('readFile', FILE);
  call('writeFile', FILE, bytes.subarray(0, bytes.length - 3));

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

it('reads a damaged file also when there is no room to mend it', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  openTexts(call, FILE).set('speed', '90');
  const bytes = call('readFile', FILE);
  call('writeFile', FILE, joined([bytes, bytes.subarray(0, 5)]));
  fake.restart();
  fake.setFreeBytes(-100);
  const texts = openTexts(call, FILE);
  expect(texts.get('speed')).toBe('90');
  expect(() => texts.set('speed', '100')).toThrow('no space left');
  expect(warn).toHaveBeenCalledOnce();
  fake.setFreeBytes(1_000_000);
  texts.set('speed', '110');

  fake.restart();
  expect(openTexts(call, FILE).get('speed')).toBe('110');
});

it('tries again when a file written anew could not be opened', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  call('writeFile', FILE, new Uint8Array(5));
  let isShut = true;
  const shutAtTimes = ((name, ...args) => {
    if (isShut && name === 'openAppend') throw new Error('shut');
    return call(name, ...args);
  }) as typeof call;
  const texts = openTexts(shutAtTimes, FILE);
  isShut = false;
  texts.set('speed', '90');
  isShut = true;
  // Grown so long, it is written anew.
  texts.set('long', 'x'.repeat(300_000));
  isShut = false;
  texts.set('speed', '100');
  fake.restart();
  expect(openTexts(call, FILE).get('speed')).toBe('100');
});

it('stays small under many changes', () => {
  const texts = openTexts(call, FILE);
  texts.set('kept', 'since the start');
  for (let i = 0; i < 3000; i++) texts.set('position', `${i}`.padStart(1000));
  expect(call('sizeOf', FILE)).toBeLessThan(300_000);
  fake.restart();
  const reopened = openTexts(call, FILE);
  expect([reopened.get('position')?.trim(), reopened.get('kept')]).toEqual(['2999', 'since the start']);
});

it('stays small over many short runs of the app', () => {
  for (let run = 0; run < 20; run++) {
    const texts = openTexts(call, FILE);
    for (let i = 0; i < 100; i++) texts.set('position', `${run} ${i}`.padStart(1000));
    fake.restart();
  }
  expect(call('sizeOf', FILE)).toBeLessThan(400_000);
});

it('reports a full disk and keeps the text before', () => {
  const texts = openTexts(call, FILE);
  texts.set('a', 'old');
  fake.setFreeBytes(0);
  expect(() => texts.set('a', 'new')).toThrow('no space left');
  expect(texts.get('a')).toBe('old');
});
