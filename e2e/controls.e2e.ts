import type { Page } from 'playwright-core';
import { beforeEach, expect, it } from 'vitest';
import { rest } from './browser';
import { testPage } from './testPage';

const app = testPage('controls');
/** Nothing has to be scrolled to. */
const TALL = { width: 1280, height: 1600 };
let page: Page;

beforeEach(async () => {
  page = await app.open({ size: TALL });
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

it('breaks no word to fit it into two lines', async () => {
  const lines = await page
    .getByText('Поворот')
    .evaluate(text => text.clientHeight / Number.parseFloat(getComputedStyle(text).fontSize));
  expect(lines).toBeLessThan(2);
});

it('shrinks the texts of a group alike', async () => {
  const sizes = ['Світла', 'Темна', 'Як у системі телефона'].map(label =>
    page.getByText(label).evaluate(text => getComputedStyle(text).fontSize),
  );
  const [first, ...others] = await Promise.all(sizes);
  expect(Number.parseFloat(first)).toBeLessThan(11);
  expect(others).toEqual([first, first]);
});

it('draws in a window of its own for the car, which ends with the app', async () => {
  const open = async () => {
    const opening = app.browser.context.waitForEvent('page');
    const shown = await page.evaluateHandle(() => parts.openCar(250));
    return { shown, car: await opening };
  };
  const { shown, car } = await open();
  const street = car.getByText('Академіка');
  const fontSize = () => street.evaluate(text => Number.parseFloat(getComputedStyle(text).fontSize));
  await expect.poll(fontSize).toBeLessThan(20);
  await shown.evaluate(component => component.update({ width: 900 }));
  await expect.poll(fontSize).toBe(30);
  await car.getByText('600 × 400, 0').waitFor();
  await car.setViewportSize({ width: 800, height: 480 });
  await car.getByText('800 × 480, 0').waitFor();
  expect(await shown.evaluate(({ car }) => car.getSize().width)).toBe(800);

  const gone = car.waitForEvent('close');
  // The user loads it anew.
  await car.evaluate(() => location.reload()).catch(() => {});
  await gone;
  expect(await told()).toEqual(['closed']);

  const second = (await open()).car;
  const left = second.waitForEvent('close');
  await page.reload();
  await left;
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
  await button.hover({ position: { x: 10, y: 5 } });
  await page.mouse.down();
  await rest(page, 700);
  await page.mouse.up();
  expect(await told()).toEqual([['long', { x: 20, y: 10 }]]);
});

it('tells of every release of a level once, also where the thumb lay before', async () => {
  const slider = page.getByRole('slider');
  // The browser drops what the mouse does before the page is first drawn.
  await slider.hover();
  const { x, y, width, height } = (await slider.boundingBox())!;
  const releases = async () => (await told()).filter(entry => String(entry).startsWith('release'));
  const drag = async (...levels: number[]) => {
    for (const [step, level] of levels.entries()) {
      // The thumb is 16 points wide.
      await page.mouse.move(x + 8 + ((width - 16) * level) / 10, y + height / 2);
      if (step === 0) await page.mouse.down();
    }
    await page.mouse.up();
    await rest(page, 200);
    return releases();
  };
  expect(await drag(5, 8, 5)).toEqual([['release', 5]]);
  expect(await drag(5)).toEqual([['release', 5]]);
  expect(await drag(5, 8)).toEqual([['release', 8]]);
  await slider.press('ArrowRight');
  expect(await releases()).toEqual([['release', 9]]);
});

it('offers a view’s actions to keys and screen readers', async () => {
  await page.getByLabel('Stop').press('ArrowDown');
  await page.getByRole('button', { name: 'Move up' }).dispatchEvent('click');
  expect(await told()).toEqual([
    ['action', 'down'],
    ['action', 'up'],
  ]);
});

it('speaks a language only with a voice for it, once the browser has named its voices', async () => {
  const withVoices = () => {
    const voices: object[] = [];
    let isAwake = false;
    Object.defineProperty(SpeechSynthesisUtterance.prototype, 'voice', { writable: true, value: null });
    Object.assign(speechSynthesis, {
      getVoices: () => voices,
      speak(said: SpeechSynthesisUtterance) {
        // Safari drops what is said before a touch has made the voice speak.
        isAwake ||= window.event?.type === 'click';
        if (!isAwake || !said.text) return;
        parts.tell('voice')(said.voice?.name);
        said.dispatchEvent(new Event('end'));
      },
    });
    setTimeout(() => {
      voices.push({ lang: 'uk-UA', name: 'far away', localService: false });
      voices.push({ lang: 'uk', name: 'on the phone', localService: true });
      speechSynthesis.dispatchEvent(new Event('voiceschanged'));
    }, 500);
  };
  page = await app.open({ before: page => page.addInitScript(withVoices) });
  await page.mouse.click(5, 5);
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
  const textSize = () => title('Saved').evaluate(text => getComputedStyle(text).fontSize);
  expect(await textSize()).toBe('18px');
  await page.evaluate(() => {
    document.documentElement.style.fontSize = '24px';
  });
  expect(await textSize()).toBe('27px');
  await page.keyboard.press('Escape');
  await title('Saved').waitFor({ state: 'detached' });
  expect(await told()).toEqual(['delete', 'left']);
  expect(app.browser.errors).toEqual([]);
});
