import { installPhone } from '../e2e/emulatedPhone';
import { driveOff } from './driveOff';
import { onPage } from './onPage';
import { heapMb, traceScripts } from './pageWork';
import { table } from './table';

const MINUTES = Number(process.env.MINUTES ?? 1);
const LONG_MS = 50;

/**
 * A drive along a route on the real services, with an emulated adapter: what a new position costs the home screen.
 * `MINUTES=10 npm run bench homeDrive` shows whether it stays so.
 */
export default function homeDrive(): Promise<void> {
  return onPage('home', { scripts: [installPhone, countDrawn] }, async (page, browser) => {
    await driveOff(page);

    const session = await page.context().newCDPSession(page);
    const heapBefore = await heapMb(session);
    const minutes = [];
    await page.evaluate(() => drawn.start());
    for (let minute = 1; minute <= MINUTES; minute++) {
      const { scripts } = await traceScripts(page, 60_000);
      const lengths = scripts.map(({ tdur = 0 }) => tdur / 1000);
      minutes.push({
        minute,
        'longest script, ms': Math.max(...lengths).toFixed(0),
        [`over ${LONG_MS} ms`]: lengths.filter(ms => ms > LONG_MS).length,
        'heap, MB': await heapMb(session),
      });
    }
    const { positions, counts } = await page.evaluate(() => drawn.stop());
    table(`A drive on the home screen, which began with ${heapBefore} MB`, minutes);
    const often = Object.entries(counts).sort(([, a], [, b]) => b - a);
    table(
      `Drawn most often, for ${positions} positions`,
      often.slice(0, 25).map(([component, times]) => ({
        component,
        'times per position': (times / positions).toFixed(2),
      })),
    );
    if (browser.errors.length > 0) console.warn(browser.errors);
  });
}

declare global {
  var drawn: {
    start(): void;
    stop(): { positions: number; counts: Record<string, number> };
  };
}

/** The parts of React's own tree that tell which components were drawn. */
interface Fiber {
  type: { name?: string } | string | null;
  flags: number;
  child: Fiber | null;
  sibling: Fiber | null;
  alternate: Fiber | null;
}

/** For `page.addInitScript`: counts drawn components the way that React's developer tools do. */
function countDrawn(): void {
  const PERFORMED_WORK = 1;
  let counts: Record<string, number> | null = null;
  let positions = 0;
  let end = () => {};

  const visit = (first: Fiber | null) => {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      const { type, flags, child, alternate } = fiber;
      if (counts && typeof type === 'function' && flags & PERFORMED_WORK) {
        const { name = '' } = type as { name?: string };
        counts[name] = (counts[name] ?? 0) + 1;
      }
      // What React left alone keeps its children.
      if (child !== alternate?.child) visit(child);
    }
  };
  globalThis.drawn = {
    start() {
      counts = {};
      positions = 0;
      end = __getRuntime!().position.subscribe(() => {
        positions++;
      });
    },
    stop() {
      end();
      const found = counts ?? {};
      counts = null;
      return { positions, counts: found };
    },
  };
  Object.assign(globalThis, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberRoot: (_: number, { current }: { current: Fiber }) => counts && visit(current.child),
      onPostCommitFiberRoot() {},
      onCommitFiberUnmount() {},
    },
  });
}
