const LOCK = 'vurov-files';
/** Long enough for an older page to store what it still has. A frozen one loses it. */
const LET_GO_MS = 2000;

/**
 * Resolves when the files are this page's. The newest page gets them: an older one first does `letGo`, and is told by `onLost`. True:
 * there is one that didn't let go, since it is frozen.
 */
export async function takeFiles(letGo: () => Promise<void>, onLost: () => void): Promise<boolean> {
  const pages = new BroadcastChannel(LOCK);
  pages.postMessage('let go');
  const hold = (options: LockOptions) =>
    new Promise<void>((resolve, reject) => {
      const held = navigator.locks.request(LOCK, options, () => {
        resolve();
        return new Promise<void>(release => {
          pages.onmessage = () => letGo().then(release);
        });
      });
      // Before the lock was there this rejects the promise, and later, when a newer page has taken it away, does nothing.
      held.catch(reject).then(() => pages.onmessage && onLost());
    });
  try {
    await hold({ signal: AbortSignal.timeout(LET_GO_MS) });
    return false;
  } catch {
    await hold({ steal: true });
    return true;
  }
}
