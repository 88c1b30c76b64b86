import type { BrowserContext, Page } from 'playwright-core';
import { PHONE } from './browser';

/** As wide as the README shows it, for displays with twice the dots. */
const WIDTH = 1280;
const DRAWN_ANEW_MS = 2000;

/** The picture at the top of the README: moments of a drive, side by side. Drawing them costs a slow machine seconds. */
export class ReadmePicture {
  private readonly moments: string[] = [];

  async take(page: Page): Promise<void> {
    const session = await page.context().newCDPSession(page);
    await session.send('Emulation.setDeviceMetricsOverride', {
      ...PHONE,
      deviceScaleFactor: 2,
      mobile: false,
    });
    await page.waitForTimeout(DRAWN_ANEW_MS);
    this.moments.push((await session.send('Page.captureScreenshot')).data);
    await session.send('Emulation.setDeviceMetricsOverride', {
      ...PHONE,
      deviceScaleFactor: 1,
      mobile: false,
    });
    await session.detach();
  }

  async save(context: BrowserContext, path: string): Promise<void> {
    if (this.moments.length === 0) return;
    const page = await context.newPage();
    const width = WIDTH / this.moments.length;
    const images = this.moments.map(png => `<img width="${width}" src="data:image/png;base64,${png}">`);
    await page.setViewportSize({ width: WIDTH, height: Math.floor((width * PHONE.height) / PHONE.width) });
    await page.setContent(`<body style="margin: 0; display: flex">${images.join('')}`);
    await page.screenshot({ path, type: 'jpeg', quality: 85 });
    await page.close();
  }
}
