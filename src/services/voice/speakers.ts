import type { Unsubscribe } from '../../platform/emitter';
import type { Uri } from '../../platform/files';
import { type AudioOutputInfo, audioOutput } from '../../platform/modules/audioOutput';

// A device without the module decides by itself where sound goes; then each question here has a safe answer.

export const canPickAudioOutput = audioOutput !== null;
export const canPlayOnSpeaker = audioOutput?.playOnSpeaker !== undefined;
export const canPlayGuidance = audioOutput?.playGuidance !== undefined;

const ON_THE_PHONE = ['speaker', 'receiver', 'wired', 'none'];

/** Whether sound goes to the car or a headset. */
export function isOffPhone({ kind }: AudioOutputInfo): boolean {
  return !ON_THE_PHONE.includes(kind);
}

export function currentAudioOutput(): AudioOutputInfo | null {
  return audioOutput?.current?.() ?? null;
}

export function onAudioOutput(listener: (output: AudioOutputInfo) => void): Unsubscribe {
  const subscription = audioOutput?.addListener('onOutputChange', listener);
  return () => subscription?.remove();
}

/** Opens the system's choice of outputs; false when there is none. */
export function openAudioOutputPanel(): boolean {
  return audioOutput?.openPicker?.() ?? false;
}

/** Plays a file on the phone's own loudspeaker, wherever other sound goes; false when it was not played. */
export async function playOnSpeaker(file: Uri, gain: number): Promise<boolean> {
  return (await audioOutput?.playOnSpeaker?.(file, gain)) ?? false;
}

/** Plays a file as a navigation prompt, which cars treat as such; false when it was not played. */
export async function playGuidance(file: Uri, gain: number): Promise<boolean> {
  return (await audioOutput?.playGuidance?.(file, gain)) ?? false;
}

/** Ends what the two above play. */
export function stopOnSpeaker(): void {
  audioOutput?.stopOnSpeaker?.();
}

/** For the trip log: `car "Skoda" (connected), volume 60 %; all: speaker, car`. */
export function describeOutput({ kind, name, reason, volume, all }: AudioOutputInfo): string {
  return [
    kind,
    name && ` "${name}"`,
    reason && ` (${reason})`,
    volume !== undefined && `, volume ${Math.round(volume * 100)} %`,
    all && `; all: ${all.join(', ')}`,
  ]
    .filter(Boolean)
    .join('');
}
