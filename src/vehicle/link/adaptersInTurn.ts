import type { Clock } from '../linkClock';
import type { DeviceList } from './devices';
import type { LinkFeed } from './feed';
import type { RememberedAdapter } from './memory';

/** How long each of several adapters has to answer before the next is tried. */
export const AUTO_CONNECT_WINDOW_MS = 8000;

/**
 * The adapters one after another, over and over, each for its whole window. Those that are present by cable or pairing
 * come first from the second pass on.
 */
export async function* adaptersInTurn(
  adapters: RememberedAdapter[],
  { clock, feed, devices }: { clock: Clock; feed: LinkFeed; devices: DeviceList },
): AsyncGenerator<RememberedAdapter, never> {
  for (let pass = 0; ; pass++) {
    const left = [...adapters];
    while (left.length > 0) {
      const present = pass === 0 ? [] : devices.presentAccessories();
      const i = Math.max(
        0,
        left.findIndex(({ id }) => present.includes(id)),
      );
      const [adapter] = left.splice(i, 1);
      const startUs = clock.nowUs();
      yield adapter;
      if (pass === 0) {
        const seconds = AUTO_CONNECT_WINDOW_MS / 1000;
        feed.event('auto-connect', `${adapter.name ?? adapter.id} not reachable in ${seconds} s`);
      }
      await clock.sleep(AUTO_CONNECT_WINDOW_MS - (clock.nowUs() - startUs) / 1000);
    }
  }
}
