import type { Locator, Page } from 'playwright-core';
import { rest } from './browser';

/** In the window. */
interface Point {
  x: number;
  y: number;
}

/** Touches the page as a driver does: a phone's browser sends more, and other things, than a mouse. */
export async function fingerOn(page: Page) {
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', at?: Point) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: at ? [at] : [] });
  const lift = () => send('touchEnd');

  /** Doesn't wait for the page before lifting: a busy one would make a long press of it. */
  async function tapAt(at: Point) {
    await Promise.all([send('touchStart', at), lift()]);
  }
  return {
    tapAt,
    /** Waits until the element can be tapped. */
    async tap(element: Locator) {
      await element.click({ trial: true });
      const { x, y, width, height } = (await element.boundingBox())!;
      await tapAt({ x: x + width / 2, y: y + height / 2 });
    },
    async hold(at: Point, ms = 600) {
      await send('touchStart', at);
      await rest(page, ms);
      await lift();
    },
    /** Stays on the glass until it is lifted. */
    async drag(from: Point, to: Point) {
      const steps = 5;
      await send('touchStart', from);
      for (let step = 1; step <= steps; step++) {
        const share = step / steps;
        await send('touchMove', {
          x: from.x + share * (to.x - from.x),
          y: from.y + share * (to.y - from.y),
        });
      }
    },
    lift,
  };
}
