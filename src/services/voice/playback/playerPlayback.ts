import { reasonOf } from '../../../platform/errors';
import { createPlayer, type Player } from '../../../platform/sound';
import { CLIP_MS, NOTHING_SOUNDS, type SoundClip, type Turn } from './turn';

/** Plays a clip in the platform's player to its end. Answers with null, or with the reason why it can't be heard. */
export async function playInPlayer(
  { id, clip }: SoundClip,
  turn: Turn,
  longestMs: number = CLIP_MS,
): Promise<string | null> {
  let player: Player;
  try {
    player = createPlayer(clip(), turn.gain);
  } catch (error) {
    return `not loaded (${reasonOf(error)})`;
  }
  let watchdog: ReturnType<typeof setTimeout> | undefined;
  try {
    await new Promise<void>((resolve, reject) => {
      turn.stop = () => {
        resolve();
        try {
          player.pause();
        } catch {
          // It is about to be removed.
        }
      };
      watchdog = setTimeout(() => {
        turn.note(`voice clip ${id} never reported its end`);
        resolve();
      }, longestMs);
      player.onFinished(resolve);
      player.play().catch(reject);
    });
    return null;
  } catch (error) {
    return `did not play (${reasonOf(error)})`;
  } finally {
    clearTimeout(watchdog);
    turn.stop = NOTHING_SOUNDS;
    release(player, id, turn);
  }
}

function release(player: Player, id: string, turn: Turn): void {
  try {
    player.remove();
  } catch (error) {
    turn.note(`voice clip ${id}: release failed: ${reasonOf(error)}`);
  }
}
