import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { started } from './buildPage';
import { testPage } from './testPage';

const app = testPage('screens');

/** The screen in front and the page's address, which must agree. */
const shows = (page: Page, screen: string, path: string) =>
  expect.poll(() => page.evaluate(() => [stack.shown, location.pathname])).toEqual([screen, path]);

it('keeps the screens and the browser’s back key in step, however fast the steps come', async () => {
  const page = await app.open();
  await shows(page, 'index', '/');
  await page.evaluate(() => stack.front.push('/one'));
  await shows(page, 'one', '/one');
  await page.goBack();
  await shows(page, 'index', '/');
  await page.evaluate(() => {
    stack.front.push('/one', { by: 'a&b' });
    stack.front.push('/two');
  });
  await shows(page, 'two', '/two');
  await page.goBack();
  await shows(page, 'one a&b', '/one');

  await page.evaluate(() => {
    stack.front.dismissAll();
    stack.front.push('/one');
    stack.front.push('/two');
    stack.front.replace('/three');
  });
  await shows(page, 'three', '/three');
  await page.goBack();
  await shows(page, 'one', '/one');
  await page.goBack();
  await shows(page, 'index', '/');
  // The first screen was never closed: a covered one goes on.
  expect(await page.evaluate(() => stack.closed)).toEqual(['one', 'two', 'one', 'two', 'three', 'one']);
});

const seesIn = (page: Page) => (text: string) =>
  page.getByText(text, { exact: true }).filter({ visible: true }).waitFor();

const stepIn = (page: Page) => (number: number) =>
  page.evaluate(number => {
    stack.step(number);
    // Nobody presses the back key before the step is to be seen.
    return new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done))));
  }, number);

it('leads through the steps of a screen with the browser’s back key before it leaves the screen', async () => {
  const page = await app.open();
  const sees = seesIn(page);
  const step = stepIn(page);
  await shows(page, 'index', '/');
  await page.evaluate(() => stack.front.push('/one'));
  await shows(page, 'one', '/one');
  for (const number of [1, 2, 3]) await step(number);
  await page.goBack();
  await sees('one 2');
  // The screen's own way back.
  await step(1);
  await sees('one 1');
  await page.evaluate(() => stack.front.push('/two'));
  await shows(page, 'two', '/two');
  await page.evaluate(() => stack.front.back());
  await sees('one 1');
  await page.evaluate(() => stack.front.push('/two'));
  await shows(page, 'two', '/two');
  await page.goBack();
  await sees('one 1');
  await page.goBack();
  await sees('one 0');
  await step(2);
  await page.evaluate(() => stack.front.back());
  await shows(page, 'index', '/');
  await step(1);
  await page.goBack();
  await sees('index 0');
  await step(1);
  await step(0);
  await page.evaluate(() => stack.front.push('/two'));
  await shows(page, 'two', '/two');
  await page.goBack();
  await shows(page, 'index', '/');
  expect(await page.evaluate(() => stack.closed)).toEqual(['two', 'two', 'one', 'two']);
});

it('leaves a screen with one press of the back key that the browser has loaded anew in the midst of its steps', async () => {
  const page = await app.open();
  await page.evaluate(() => stack.front.push('/one'));
  await shows(page, 'one', '/one');
  await stepIn(page)(3);
  await page.goBack();
  await seesIn(page)('one 2');
  await page.reload();
  await started(page);
  await seesIn(page)('one 0');
  await page.goBack();
  await shows(page, 'index', '/');
});

it('stays on a screen whose step a press of the back key did not end', async () => {
  const page = await app.open();
  await page.evaluate(() => stack.front.push('/one'));
  await shows(page, 'one', '/one');
  await stepIn(page)(1);
  for (const stays of [true, true, false]) {
    await page.evaluate(stays => {
      stack.stays = stays;
    }, stays);
    await page.goBack();
    await seesIn(page)(stays ? 'one 1' : 'one 0');
  }
  await shows(page, 'one', '/one');
});

it('lets a screen consume the system’s back key, again and again', async () => {
  const page = await app.open({ path: '/two?by=link' });
  await shows(page, 'two link', '/two');
  await page.evaluate(() => {
    stack.stays = true;
  });
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press('Escape');
  await shows(page, 'two link', '/two');
  await page.evaluate(() => {
    stack.stays = false;
  });
  await page.keyboard.press('Escape');
  await shows(page, 'index', '/');
});
