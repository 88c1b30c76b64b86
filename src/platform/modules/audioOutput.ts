import type { Uri } from '../store/syncFiles';
import type { Events } from './events';

export interface AudioOutputInfo {
  /** "speaker", "receiver", "wired" and "none" are on the phone itself; any other word is a device off it. */
  kind: string;
  name: string;
  reason?: string;
  /** 0 to 1. */
  volume?: number;
  all?: string[];
}

/** Where the phone's sound goes. */
export interface AudioOutput extends Events<{ onOutputChange: AudioOutputInfo }> {
  current?(): AudioOutputInfo | null;
  openPicker?(): boolean;
  /** True after the clip's end, false: not played. */
  playOnSpeaker?(file: Uri, gain: number): Promise<boolean>;
  /** Plays a clip as a navigation prompt; true after its end, false: not played. */
  playGuidance?(file: Uri, gain: number): Promise<boolean>;
  /** A pending answer then comes promptly. */
  stopOnSpeaker?(): void;
  /** "normal", "none" or another word. */
  promptStyle?(): string;
  setVoicePrompt?(value: unknown): void;
}

/** No page can choose the phone's output. */
export const audioOutput: AudioOutput | null = null;
