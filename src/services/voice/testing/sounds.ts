import type { PackagedSounds, VoiceName } from '../playback/voiceQueue';

/** The clips that `sounds` packs, as the platform's twin tells them. */
export const CLIP = { leadIn: 1, chime: 2, left: 10, thenRight: 11, arrived: 12 };

/** A few packaged sounds, the same for every voice. */
export function sounds({ areStandIns = false } = {}): PackagedSounds {
  const clips = {
    'now-left': () => CLIP.left,
    'then-right': () => CLIP.thenRight,
    arrived: () => CLIP.arrived,
  };
  const voices: Record<VoiceName, typeof clips> = { female: clips, male: clips };
  return {
    voices: { en: voices, uk: voices },
    areStandIns,
    leadIn: () => CLIP.leadIn,
    speedWarning: () => CLIP.chime,
  };
}

export const LEFT = { id: 'now-left', text: 'Turn left' };
export const THEN_RIGHT = { id: 'then-right', text: 'then turn right' };
export const ARRIVED = { id: 'arrived', text: "You've arrived" };
export const SEVENTH_EXIT = { id: 'now-roundabout-7', text: 'At the roundabout, exit 7' };
