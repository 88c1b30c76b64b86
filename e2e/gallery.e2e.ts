import { expect, it } from 'vitest';
import { PHONE } from './browser';
import { testPage } from './testPage';

// A while after the start the app looks for newer maps, as on a slow machine it does here.
const app = testPage('gallery', { folders: { '/maps/': 'build/maps' } });

it.each([
  { language: 'uk', dark: true, title: 'Галерея інтерфейсу' },
  { language: 'en', dark: false, title: 'UI gallery' },
])('fits every state of the map screen into a phone: %o', async ({ title, ...view }) => {
  const page = await app.open({ size: PHONE, ...view });
  await page.getByRole('heading', { name: title }).waitFor();
  const beside = await page.locator('#root *').evaluateAll(parts => {
    // What runs through a progress bar also leaves it, unseen.
    for (const animation of document.getAnimations()) animation.cancel();
    return parts.flatMap(part => {
      const { left, right } = part.getBoundingClientRect();
      return left < 0 || right > innerWidth ? part.outerHTML.slice(0, 200) : [];
    });
  });
  expect(beside).toEqual([]);
  expect(app.browser.errors).toEqual([]);
});
