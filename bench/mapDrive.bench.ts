import { onPage } from './onPage';
import { heapMb, scriptPerFrame, traceScripts } from './pageWork';
import { table } from './table';

const MINUTE_MS = 60_000;
/** 50 km/h. */
const SPEED_MPS = 13.9;

/** A minute in a real browser, following a car on its route: what the app's own code takes of each frame. */
export default function mapDrive(): Promise<void> {
  return onPage('mapSurface', {}, async page => {
    await page.waitForFunction(() => surfacePage.isReady);
    await page.evaluate(speedMps => {
      surfacePage.car.place(3, 4000);
      surfacePage.car.startRoute(5);
      surfacePage.car.drive(speedMps);
    }, SPEED_MPS);
    // The camera is on its way to the car.
    await page.waitForTimeout(5000);

    const session = await page.context().newCDPSession(page);
    const before = await heapMb(session);
    const frames = scriptPerFrame(await traceScripts(page, MINUTE_MS));
    const ms = (share: number) => frames[Math.floor(share * (frames.length - 1))].toFixed(1);
    table('Following a car for a minute (script time per frame, ms)', [
      {
        frames: frames.length,
        median: ms(0.5),
        '95 %': ms(0.95),
        '99 %': ms(0.99),
        'heap before, MB': before,
        after: await heapMb(session),
      },
    ]);
  });
}
