import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fake } from '../../../platform/sound.memory';
import { ARRIVED, CLIP, LEFT, SEVENTH_EXIT, sounds, THEN_RIGHT } from '../testing/sounds';
import { VoiceQueue } from './voiceQueue';

let notes: string[];

beforeEach(() => {
  vi.useFakeTimers();
  fake.reset();
  notes = [];
});
afterEach(() => {
  vi.useRealTimers();
});

function startQueue(options?: Parameters<typeof sounds>[0]): VoiceQueue {
  const queue = new VoiceQueue(sounds(options));
  queue.setVoiceNote(text => notes.push(text));
  return queue;
}

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** All that is heard, in order, until nothing sounds any more. */
async function heard(): Promise<unknown[]> {
  await pass();
  while (fake.sounding().length > 0) {
    expect(fake.sounding()).toHaveLength(1);
    fake.finishClips();
    await pass();
  }
  return fake.calls
    .splice(0)
    .flatMap(([what, sound]) => (what === 'play' || what === 'speak' ? [sound] : []));
}

it('wakes the output, plays a sentence clip by clip, and lets the chime in before what waits', async () => {
  const queue = startQueue();
  queue.setVoiceVolume(1.4);
  queue.sayPhrases([LEFT, THEN_RIGHT], 'en');
  queue.setVoiceName('male');
  queue.sayPhrases([ARRIVED], 'uk', 0.5);
  queue.playSpeedWarning('Slow down', 'en');
  await pass();
  fake.finishClips();
  await pass();
  expect(fake.calls.at(-1)).toEqual(['play', CLIP.chime, 1]);
  expect(await heard()).toEqual([CLIP.leadIn, CLIP.chime, CLIP.left, CLIP.thenRight, CLIP.arrived]);
  expect(notes).toEqual([
    'voice say now-left + then-right, after a lead-in',
    'voice say arrived (male), after 2 waiting',
    'voice chime speed-warning, ahead of what waits',
  ]);
});

it('falls silent at once when hushed, for good, and speaks again when asked', async () => {
  const queue = startQueue();
  queue.sayPhrases([LEFT, THEN_RIGHT], 'en');
  await pass();
  fake.finishClips();
  await pass();
  expect(fake.sounding()).toEqual([CLIP.left]);
  queue.hushVoice();
  expect(fake.sounding()).toEqual([]);
  queue.sayPhrases([SEVENTH_EXIT], 'en');
  await pass();
  fake.finishClips();
  await pass();
  queue.hushVoice();
  queue.sayPhrases([ARRIVED], 'en');
  await pass(60_000);
  expect(fake.calls.filter(([what]) => what === 'play' || what === 'speak')).toEqual([
    ['play', CLIP.leadIn, 1],
    ['play', CLIP.left, 1],
    ['play', CLIP.leadIn, 1],
    ['speak', SEVENTH_EXIT.text],
    ['play', CLIP.leadIn, 1],
    ['play', CLIP.arrived, 1],
  ]);
});

it.each([
  ['waits behind it', false, [CLIP.leadIn, CLIP.arrived]],
  ['sounds before it', true, [CLIP.leadIn, CLIP.left, CLIP.arrived]],
])('keeps another sentence when one is cut off that %s', async (_, isFirst, all) => {
  const queue = startQueue();
  if (!isFirst) queue.sayPhrases([ARRIVED], 'en');
  const cutOff = queue.sayPhrases([LEFT, THEN_RIGHT], 'en');
  if (isFirst) queue.sayPhrases([ARRIVED], 'en');
  await pass();
  fake.finishClips();
  await pass();
  cutOff();
  await pass();
  expect(fake.sounding()).toEqual([CLIP.arrived]);
  expect(await heard()).toEqual(all);
});

it('leaves to the system voice what has no clip or cannot be played', async () => {
  const queue = startQueue();
  queue.sayPhrases([SEVENTH_EXIT, THEN_RIGHT], 'en');
  expect(await heard()).toEqual([CLIP.leadIn, 'At the roundabout, exit 7, then turn right']);
  fake.finishSpeech();
  await pass();

  fake.refusePlay(new Error('busy'));
  queue.sayPhrases([LEFT], 'en');
  expect(await heard()).toEqual([LEFT.text]);
  fake.refusePlay(null);
  queue.sayPhrases([ARRIVED], 'en');
  fake.finishSpeech('no voice');
  expect(await heard()).toEqual([CLIP.arrived]);
  expect(notes.slice(2)).toEqual([
    'voice lead-in did not play (busy)',
    'voice clip now-left did not play (busy): system voice instead',
    'voice say arrived, after 0 waiting',
    'voice: the system voice failed: no voice',
  ]);
});

it('goes on when an end is never reported', async () => {
  const queue = startQueue();
  queue.sayPhrases([LEFT], 'en');
  queue.sayPhrases([SEVENTH_EXIT], 'en');
  queue.sayPhrases([ARRIVED], 'en');
  await pass(1500);
  expect(fake.sounding()).toEqual([CLIP.left]);
  await pass(8000);
  expect(fake.calls.at(-1)).toEqual(['speak', SEVENTH_EXIT.text]);
  await pass(4000 + 120 * SEVENTH_EXIT.text.length);
  expect(fake.sounding()).toEqual([CLIP.arrived]);
  expect(notes.slice(3)).toEqual([
    'voice clip lead-in never reported its end',
    'voice clip now-left never reported its end',
    'voice: the system voice never finished "At the roundabout, exit 7"',
  ]);
});

it('prefers the device’s own voice to a synthetic clip, which waits for its failure', async () => {
  const queue = startQueue({ areStandIns: true });
  queue.sayPhrases([ARRIVED], 'uk');
  expect(await heard()).toEqual([CLIP.leadIn, CLIP.arrived]);

  fake.setVoices('uk-UA');
  queue.sayPhrases([LEFT, THEN_RIGHT], 'uk');
  expect(await heard()).toEqual([CLIP.leadIn, 'Turn left, then turn right']);
  fake.finishSpeech('synthesis-failed');
  expect(await heard()).toEqual([CLIP.left, CLIP.thenRight]);

  queue.sayPhrases([LEFT, THEN_RIGHT], 'uk');
  await heard();
  fake.refusePlay(new Error('busy'));
  fake.finishSpeech('synthesis-failed');
  expect(await heard()).toEqual([]);
  queue.playSpeedWarning('Slow down', 'uk');
  expect(await heard()).toEqual(['Slow down']);
});
