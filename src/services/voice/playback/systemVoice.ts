import { reasonOf } from '../../../platform/errors';
import { type SpeechOptions, speak, stopSpeaking } from '../../../platform/sound';
import type { Turn } from './turn';

const START_MS = 4000;
const CHARACTER_MS = 120;

/** Lets the device's own voice say a text. False: it could not. */
export function sayWithSystemVoice(
  text: string,
  language: SpeechOptions['language'],
  turn: Turn,
): Promise<boolean> {
  return new Promise(resolve => {
    const watchdog = setTimeout(
      () => {
        turn.note(`voice: the system voice never finished "${text.slice(0, 40)}"`);
        resolve(true);
        // Otherwise it might still talk into what comes next.
        if (!turn.isHushed) stopSpeaking();
      },
      START_MS + CHARACTER_MS * text.length,
    );
    const end = (isSaid: boolean) => {
      clearTimeout(watchdog);
      resolve(isSaid);
    };
    const fail = (reason: string) => {
      turn.note(`voice: the system voice failed: ${reason}`);
      end(false);
    };
    const onDone = () => end(true);
    try {
      speak(text, { language, volume: turn.gain, onDone, onStopped: onDone, onError: fail });
    } catch (error) {
      fail(reasonOf(error));
    }
  });
}
