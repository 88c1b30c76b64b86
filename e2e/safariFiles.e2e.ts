import { afterAll, beforeAll, expect, it } from 'vitest';
import { buttonIn, ODESA, openApp, PHONE, passSetUp, type RunningApp, SEEN } from './browser';
import { keepSafariFiles } from './safariFiles';

let app: RunningApp;

beforeAll(async () => {
  app = await openApp({ at: ODESA, size: PHONE, before: page => page.addInitScript(keepSafariFiles) });
});
afterAll(() => app.close());

it('leads a newcomer to a street where files wait for the page, as in Safari', async () => {
  const { page } = app;
  await passSetUp(page);
  await page.locator('.maplibregl-map').waitFor();
  await buttonIn(page, 'Route').click();
  await page.getByRole('textbox').filter(SEEN).pressSequentially('Sehedska');
  await buttonIn(page, /^Sehedska Street/).click();
  // The browser's fix is as old as itself by now.
  await app.context.setGeolocation({ ...ODESA, accuracy: 9 });
  await buttonIn(page, 'Start guidance').click();
  await expect.poll(() => page.evaluate(() => __getRuntime!().routes.getSnapshot()?.status)).toBe('active');
  expect(app.errors).toEqual([]);
});
