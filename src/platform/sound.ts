import { Asset } from 'expo-asset';
import { Emitter } from './emitter';
import { PlatformError, type Unsubscribe } from './errors';

export interface SpeechOptions {
  language: 'uk-UA' | 'en-US';
  /** 0 to 1. */
  volume: number;
  onDone(): void;
  onStopped(): void;
  onError(message: string): void;
}

// The browser gathers its voices when somebody first asks for them, and answers with none until it has.
globalThis.speechSynthesis?.getVoices();

/** Chromium forgets the events of an utterance that nothing holds. */
const speaking = new Set<SpeechSynthesisUtterance>();
/** Some browsers tell a stop as a regular end. */
const stopped = new WeakSet<SpeechSynthesisUtterance>();

/** Says a text. Exactly one of the three callbacks follows. */
export function speak(text: string, { language, volume, onDone, onStopped, onError }: SpeechOptions): void {
  const utterance = new SpeechSynthesisUtterance(text);
  utterance.lang = language;
  utterance.volume = volume;
  utterance.voice = voiceFor(language);
  const end = (report: () => void) => {
    if (speaking.delete(utterance)) report();
  };
  utterance.onend = () => end(stopped.has(utterance) ? onStopped : onDone);
  utterance.onerror = ({ error }) =>
    end(error === 'canceled' || error === 'interrupted' ? onStopped : () => onError(error));
  speaking.add(utterance);
  speechSynthesis.speak(utterance);
}

export function stopSpeaking(): void {
  for (const utterance of speaking) stopped.add(utterance);
  speechSynthesis.cancel();
}

/** Voices on the device first: the others need a network. */
function voiceFor(language: string): SpeechSynthesisVoice | null {
  const voices = speechSynthesis.getVoices().filter(voice => voice.lang.replace('_', '-') === language);
  return voices.find(voice => voice.localService) ?? voices[0] ?? null;
}

export interface AudioMode {
  playsInSilentMode: boolean;
  ducksOthers: boolean;
  playsInBackground: boolean;
}

/** A page has one way to sound and leaves other apps' volume alone. */
export async function setAudioMode(_mode: AudioMode): Promise<void> {}

export interface Player {
  /** Resolves when the clip sounds, rejects when it may not. */
  play(): Promise<void>;
  pause(): void;
  onFinished(listener: () => void): Unsubscribe;
  remove(): void;
}

/** A player for a packaged clip. */
export function createPlayer(clip: number, volume: number): Player {
  const audio = new Audio(Asset.fromModule(clip).uri);
  audio.volume = volume;
  const finished = new Emitter();
  audio.addEventListener('ended', () => finished.emit());
  return {
    async play() {
      try {
        await audio.play();
      } catch (error) {
        // Without a tap since the page was loaded the browser keeps it silent.
        const silenced = (error as Error).name === 'NotAllowedError';
        throw new PlatformError(silenced ? 'denied' : 'failed', `no sound: ${error}`);
      }
    },
    pause: () => audio.pause(),
    onFinished: finished.on,
    remove() {
      audio.pause();
      audio.removeAttribute('src');
      audio.load();
    },
  };
}
