import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fake as files } from '../../../platform/files.memory';
import { fake as device } from '../../../platform/modules/audioOutput.memory';
import { createEvents } from '../../../platform/modules/events';
import { fake } from '../../../platform/sound.memory';
import { ARRIVED, CLIP, LEFT, sounds } from '../testing/sounds';

/** How the device answers the next clip: null is never. */
let answer: boolean | null;
let output: string;
const told: string[] = [];

device.set({
  ...createEvents(),
  current: () => ({ kind: output, name: '' }),
  playOnSpeaker: async file => play('speaker', file),
  playGuidance: async file => play('guidance', file),
  stopOnSpeaker: () => {
    told.push('stop');
  },
});

function play(channel: string, file: string): Promise<boolean> {
  told.push(`${channel} ${file.split('/').at(-1)}`);
  return answer === null ? new Promise(() => {}) : Promise.resolve(answer);
}

// What a device can do is known once, when the app starts.
const { VoiceQueue } = await import('./voiceQueue');

const notes: string[] = [];
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

beforeEach(async () => {
  vi.useFakeTimers();
  fake.reset();
  files.reset();
  const { openWrite } = await import('../../../platform/files');
  for (const [name, clip] of Object.entries(CLIP)) {
    const uri = `file:///${name}.mp3`;
    openWrite(uri).close();
    files.setAsset(clip, uri);
  }
  notes.length = 0;
  told.length = 0;
  answer = true;
  output = 'speaker';
});
afterEach(() => {
  vi.useRealTimers();
});

function startQueue() {
  const queue = new VoiceQueue(sounds());
  queue.setVoiceNote(text => notes.push(text));
  return queue;
}

it('plays on the phone’s speaker or as guidance, and in the player what the device won’t', async () => {
  const queue = startQueue();
  queue.setVoiceAsGuidance(true);
  queue.sayPhrases([LEFT], 'en');
  queue.sayOnSpeaker([ARRIVED], 'en');
  await pass();
  expect(told).toEqual(['guidance left.mp3', 'speaker arrived.mp3']);
  answer = false;
  queue.sayPhrases([LEFT], 'en');
  await pass();
  expect(fake.sounding()).toEqual([CLIP.left]);
  expect(notes).toEqual([
    'voice say now-left',
    'voice say arrived (phone speaker), after 0 waiting',
    'voice say now-left',
    'voice clip now-left not played as guidance: where the audio goes instead',
  ]);
});

it('goes on though the device answers neither a clip nor its stop, and lets a hush be final', async () => {
  const queue = startQueue();
  queue.setVoiceAsGuidance(true);
  answer = null;
  queue.sayPhrases([LEFT], 'en');
  queue.sayPhrases([ARRIVED], 'en');
  await pass(8999);
  expect(told).toEqual(['guidance left.mp3', 'stop']);
  await pass(1);
  expect(told).toEqual(['guidance left.mp3', 'stop', 'guidance arrived.mp3']);
  queue.hushVoice();
  expect(told.splice(0).at(-1)).toBe('stop');
  answer = true;
  queue.sayPhrases([LEFT], 'en');
  await pass(60_000);
  expect(told).toEqual(['guidance left.mp3']);
});

it('wakes only an output off the phone', async () => {
  const queue = startQueue();
  queue.sayPhrases([LEFT], 'en');
  await pass();
  expect(fake.sounding()).toEqual([CLIP.left]);
  queue.hushVoice();
  output = 'bluetooth';
  queue.sayPhrases([LEFT], 'en');
  await pass();
  expect(fake.sounding()).toEqual([CLIP.leadIn]);
});
