import type { VoicePhrase } from '../phrases';

/** A packaged sound, made known to the app only when it is wanted. */
export type Clip = () => number;

/** A phrase with the clip that says it; without a text there is nothing to say instead. */
export interface SoundClip extends VoicePhrase {
  clip: Clip;
}

/** What is being played, from the moment the queue takes it up until the queue goes on. */
export interface Turn {
  /** 0 to 1. */
  gain: number;
  /** The queue has been silenced: nothing of this turn may sound or be noted any more. */
  isHushed: boolean;
  /** Silences what sounds in this turn. */
  stop: () => void;
  note(text: string): void;
}

export const NOTHING_SOUNDS = () => {};

/** No clip is longer. */
export const CLIP_MS = 8000;
