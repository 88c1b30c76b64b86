import type { Unsubscribe } from './emitter';

const callers = new Set<object>();
let lock: WakeLockSentinel | null = null;
let asking = false;

/** Keeps the display on until every caller has let go. */
export function keepAwake(): Unsubscribe {
  const caller = {};
  callers.add(caller);
  update();
  return () => {
    callers.delete(caller);
    update();
  };
}

/** A hidden page loses the lock; whenever it is back, this asks again. */
async function update(): Promise<void> {
  if (callers.size === 0) {
    lock?.release();
    lock = null;
    return;
  }
  if (lock || asking || document.visibilityState !== 'visible' || !navigator.wakeLock) return;
  asking = true;
  try {
    const given = await navigator.wakeLock.request('screen');
    given.addEventListener('release', () => {
      if (lock === given) lock = null;
    });
    lock = given;
  } catch (error) {
    // A phone that saves its battery refuses.
    console.warn('the display may turn off', error);
  } finally {
    asking = false;
  }
  if (callers.size === 0) update();
}

document.addEventListener('visibilitychange', update);
// Safari grants the first lock only to a touch. This hears of it before the buttons, which keep their clicks to themselves.
document.addEventListener('click', update, { capture: true });
