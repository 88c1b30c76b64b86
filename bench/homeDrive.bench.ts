import { rmSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { launch, PHONE, temporaryFolder } from '../e2e/browser';
import { buildPage, started } from '../e2e/buildPage';
import { installPhone } from '../e2e/emulatedPhone';
import { serve } from '../scripts/serve.mjs';
import { heapMb, traceScripts } from './pageWork';
import { table } from './table';

const START = { lat: 46.449503, lon: 30.753009 };
const DESTINATION = { lat: 46.444, lon: 30.765 };
const DRIVE_MS = 60_000;
const LONG_MS = 50;

/** A drive along a route on the real services, with an emulated adapter: what a new position costs the home screen. */
export default async function homeDrive(): Promise<void> {
  const folder = temporaryFolder();
  await buildPage('home', folder);
  const server = await serve({ '/': folder, '/maps/': 'build/maps' });
  const browser = await launch();
  try {
    await browser.context.grantPermissions(['geolocation']);
    const before = async (page: Page) => {
      // The functions below carry their names along with a helper of the compiler's.
      await page.addInitScript('globalThis.__name = run => run');
      await page.addInitScript(installPhone);
      await page.addInitScript(countDrawn);
    };
    const page = await started(await browser.open(server.url, { size: PHONE, before }));
    await driveOff(page);

    const session = await page.context().newCDPSession(page);
    const heapBefore = await heapMb(session);
    await page.evaluate(() => drawn.start());
    const { scripts } = await traceScripts(page, DRIVE_MS);
    const { positions, counts } = await page.evaluate(() => drawn.stop());
    const lengths = scripts.map(({ tdur = 0 }) => tdur / 1000).sort((a, b) => b - a);
    table(`A minute's drive on the home screen`, [
      {
        positions,
        'longest script, ms': lengths[0].toFixed(0),
        [`over ${LONG_MS} ms`]: lengths.filter(ms => ms > LONG_MS).length,
        'heap before, MB': heapBefore,
        after: await heapMb(session),
      },
    ]);
    const often = Object.entries(counts).sort(([, a], [, b]) => b - a);
    table(
      'Drawn most often',
      often.slice(0, 25).map(([component, times]) => ({
        component,
        'times per position': (times / positions).toFixed(2),
      })),
    );
  } finally {
    await browser.close();
    await server.close();
    rmSync(folder, { recursive: true });
  }
}

async function driveOff(page: Page): Promise<void> {
  // With its region there.
  await page.waitForSelector('.maplibregl-map');
  await page.evaluate(at => {
    phone.view = { at, accuracyM: 6, fromWifi: false, spoofedM: 0 };
  }, START);
  await page.waitForFunction(() => __getRuntime!().position.getSnapshot());
  await page.evaluate(destination => __getRuntime!().routes.start(destination), DESTINATION);
  await page.waitForFunction(() => __getRuntime!().routes.getSnapshot()?.plan);
  await page.evaluate(() => {
    const { link, routes, setDevSettings } = __getRuntime!();
    phone.drive(routes.getSnapshot()!.plan!.coordinates);
    setDevSettings({ showEmulators: true });
    link.startDiscovery();
    void link.connect('emulator:genuine');
  });
  await page.waitForFunction(() => phone.drivenM > 20);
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
