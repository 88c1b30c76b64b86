import { reasonOf } from '../../../platform/errors';
import { assetFile } from '../../../platform/files';
import { playGuidance, playOnSpeaker, stopOnSpeaker } from '../speakers';
import { CLIP_MS, NOTHING_SOUNDS, type SoundClip, type Turn } from './turn';

export type NativeChannel = 'speaker' | 'guidance';

const CHANNELS = {
  speaker: { play: playOnSpeaker, label: "on the phone's speaker" },
  guidance: { play: playGuidance, label: 'as guidance' },
};

/** The device should answer a stop at once; one that doesn't must not hold up the next turn for long. */
const STOP_ANSWER_MS = 1000;

/** Plays a clip through the device's own channel. False: it was not heard, and the player may play it. */
export async function playNatively(clip: SoundClip, channel: NativeChannel, turn: Turn): Promise<boolean> {
  const { play, label } = CHANNELS[channel];
  let isLate = false;
  const playing = async () => {
    const file = await assetFile(clip.clip());
    if (file === null || turn.isHushed || isLate) return false;
    turn.stop = stopOnSpeaker;
    return play(file, turn.gain);
  };

  let watchdog: ReturnType<typeof setTimeout> | undefined;
  const givenUp = new Promise<false>(resolve => {
    watchdog = setTimeout(() => {
      if (turn.isHushed) return;
      isLate = true;
      stopOnSpeaker();
      watchdog = setTimeout(resolve, STOP_ANSWER_MS, false);
    }, CLIP_MS);
  });

  const failed = (error: unknown) => {
    turn.note(`voice clip ${clip.id} ${label} failed: ${reasonOf(error)}`);
    return false;
  };
  const isPlayed = await Promise.race([playing().catch(failed), givenUp]);
  clearTimeout(watchdog);
  turn.stop = NOTHING_SOUNDS;
  if (isLate) turn.note(`voice clip ${clip.id} ${label} never reported its end`);
  else if (!isPlayed) turn.note(`voice clip ${clip.id} not played ${label}: where the audio goes instead`);
  return isPlayed || isLate;
}
