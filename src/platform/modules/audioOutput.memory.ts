/*
 * Starts with no audio output; importers see what `fake.set` assigns, since exports are live
 * bindings.
 */
import type { AudioOutput } from './audioOutput';

export type { AudioOutput, AudioOutputInfo } from './audioOutput';

export let audioOutput: AudioOutput | null = null;

export const fake = {
  set(module: AudioOutput | null): void {
    audioOutput = module;
  },
};
