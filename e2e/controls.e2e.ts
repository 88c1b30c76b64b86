import { rmSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { serve } from '../scripts/serve.mjs';
import { type AppBrowser, launch, temporaryFolder } from './browser';
import { buildReactPage } from './reactPage';

const folder = temporaryFolder();
let browser: AppBrowser;
let server: Awaited<ReturnType<typeof serve>>;
let page: Page;

beforeAll(async () => {
  await buildReactPage('e2e/controls.page.tsx', folder);
  server = await serve({ '/': folder });
  browser = await launch();
  page = await browser.open(server.url);
});
afterAll(async () => {
  await browser.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

const told = () => page.evaluate(() => parts.told.splice(0));

it('shrinks a text just enough for its line', async () => {
  const free = await page.getByText('Академіка').evaluateAll(texts =>
    texts.map(text => {
      (text as HTMLElement).style.textOverflow = 'clip';
      const range = document.createRange();
      range.selectNodeContents(text);
      return text.parentElement!.getBoundingClientRect().width - range.getBoundingClientRect().width;
    }),
  );
  expect(free).toHaveLength(20);
  expect(Math.min(...free)).toBeGreaterThan(-0.02);
  expect(Math.max(...free)).toBeLessThan(10);
});

it('draws a component in another window of the page', async () => {
  const opening = browser.context.waitForEvent('page');
  const shown = await page.evaluateHandle(() => parts.openWindow(250));
  const street = (await opening).getByText('Академіка');
  const fontSize = () => street.evaluate(text => Number.parseFloat(getComputedStyle(text).fontSize));
  await expect.poll(fontSize).toBeLessThan(20);
  await shown.evaluate(component => component.update({ width: 900 }));
  await expect.poll(fontSize).toBe(30);
  await shown.evaluate(component => component.remove());
  await street.waitFor({ state: 'detached' });
});

it('tells where a view was pressed, whatever its child and its drawn size', async () => {
  const button = page.getByRole('button', { name: 'Place' });
  await button.click({ position: { x: 25, y: 15 } });
  await button.press('Enter');
  expect(await told()).toEqual([
    ['point', { x: 50, y: 30 }],
    ['point', { x: 50, y: 30 }],
  ]);
  await button.click({ position: { x: 10, y: 5 } });
  expect(await told()).toEqual([['point', { x: 20, y: 10 }]]);
});

it('moves a level by keys, and offers a view’s actions to keys and screen readers', async () => {
  await page.getByRole('slider').press('ArrowRight');
  expect(await told()).toEqual([
    ['change', 6],
    ['release', 6],
  ]);
  await page.getByLabel('Stop').press('ArrowDown');
  await page.getByRole('button', { name: 'Move up' }).dispatchEvent('click');
  expect(await told()).toEqual([
    ['action', 'down'],
    ['action', 'up'],
  ]);
});

it('speaks a language only with a voice for it, once the browser has named its voices', async () => {
  const page = await browser.context.newPage();
  await page.addInitScript(() => {
    const voices: object[] = [];
    Object.defineProperty(SpeechSynthesisUtterance.prototype, 'voice', { writable: true, value: null });
    Object.assign(speechSynthesis, {
      getVoices: () => voices,
      speak(said: SpeechSynthesisUtterance) {
        parts.tell('voice')(said.voice?.name);
        said.dispatchEvent(new Event('end'));
      },
    });
    setTimeout(() => {
      voices.push({ lang: 'uk-UA', name: 'far away', localService: false });
      voices.push({ lang: 'uk', name: 'on the phone', localService: true });
      speechSynthesis.dispatchEvent(new Event('voiceschanged'));
    }, 500);
  });
  await page.goto(server.url);
  await page.evaluate(() => {
    parts.say('Праворуч', 'uk-UA');
    parts.say('Turn right', 'en-US');
  });
  await page.waitForFunction(() => parts.told.length > 2);
  const [told, voices] = await page.evaluate(() => [
    parts.told,
    [parts.hasVoice('uk-UA'), parts.hasVoice('en-US')],
  ]);
  expect(told).toEqual([['voice', 'on the phone'], 'done', ['error', 'no voice for en-US']]);
  expect(voices).toEqual([true, false]);
});

it('shows alerts one after the other; each ends once, and a question only by its buttons', async () => {
  await page.evaluate(() => {
    const { showAlert, tell } = parts;
    const buttons = [
      { text: 'Keep', onPress: () => tell('keep')() },
      { text: 'Delete', onPress: () => tell('delete')() },
    ];
    showAlert('Delete the trip?', undefined, buttons, { onDismiss: () => tell('dismissed')() });
    showAlert('Saved', 'In your downloads', undefined, { cancelable: true, onDismiss: () => tell('left')() });
  });
  const title = (name: string) => page.getByRole('dialog').getByRole('heading', { name });
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press('Escape');
  await title('Delete the trip?').waitFor();
  await page.getByRole('button', { name: 'Delete' }).click();
  await title('Saved').waitFor();
  await page.keyboard.press('Escape');
  await title('Saved').waitFor({ state: 'detached' });
  expect(await told()).toEqual(['delete', 'left']);
  expect(browser.errors).toEqual([]);
});
