import { Emitter, type Unsubscribe } from './emitter';
import { observable } from './observable';
import type { AudioMode, Player, SpeechOptions } from './sound';

export type { AudioMode, Player, SpeechOptions };

export const silenced = observable(false);

/** What is being said, and what waits behind it. */
let spoken: SpeechOptions[] = [];
let players: { clip: number; finish(): void }[] = [];
let refusal: Error | null = null;
let voices: SpeechOptions['language'][] = [];

export function speak(text: string, options: SpeechOptions): void {
  fake.calls.push(['speak', text]);
  spoken.push(options);
}

export const hasVoice = (language: SpeechOptions['language']) => voices.includes(language);

export function stopSpeaking(): void {
  fake.calls.push(['stopSpeaking']);
  for (const stopped of spoken.splice(0)) stopped.onStopped();
}

export async function setAudioMode(mode: AudioMode): Promise<void> {
  fake.calls.push(['setAudioMode', mode]);
}

export async function keepClips(clips: readonly number[]): Promise<void> {
  fake.calls.push(['keepClips', ...clips]);
}

export function createPlayer(clip: number, volume: number): Player {
  const finished = new Emitter();
  const player = { clip, finish: () => finished.emit() };
  return {
    async play() {
      if (refusal) throw refusal;
      fake.calls.push(['play', clip, volume]);
      players.push(player);
    },
    pause() {
      players = players.filter(other => other !== player);
    },
    onFinished: (listener): Unsubscribe => finished.on(listener),
    remove() {
      players = players.filter(other => other !== player);
    },
  };
}

export const fake = {
  calls: [] as unknown[][],
  /** Ends what is being said. */
  finishSpeech(error?: string): void {
    const ended = spoken.shift();
    if (error === undefined) ended?.onDone();
    else ended?.onError(error);
  },
  /** Lets the clips that sound reach their end. */
  finishClips(): void {
    const ended = players;
    players = [];
    for (const player of ended) player.finish();
  },
  sounding: () => players.map(({ clip }) => clip),
  /** The languages that the device itself speaks; none at first. */
  setVoices(...languages: SpeechOptions['language'][]): void {
    voices = languages;
  },
  /** Makes every `play` reject with this. */
  refusePlay(error: Error | null): void {
    refusal = error;
  },
  reset(): void {
    fake.calls = [];
    spoken = [];
    players = [];
    refusal = null;
    voices = [];
    silenced.set(false);
  },
};
