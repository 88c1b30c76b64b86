import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { PHONE } from './browser';
import { started } from './buildPage';
import { fingerOn } from './finger';
import { testPage } from './testPage';

const app = testPage('guide');

/** Opens the app on a phone, for somebody who reads and taps. */
async function open(path: string) {
  const page = await app.open({ path, size: PHONE, language: 'uk' });
  const finger = await fingerOn(page);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  return {
    page,
    finger,
    button,
    tap: (name: string) => finger.tap(button(name)),
    sees: (text: string | RegExp) => page.getByText(text).waitFor(),
  };
}

/** Finds points of a lesson's drawing in the window, by an element that covers it. */
async function drawingUnder(surface: Locator) {
  await surface.scrollIntoViewIfNeeded();
  const box = (await surface.boundingBox())!;
  const scale = box.width / 358;
  return (x: number, y: number) => ({ x: box.x + scale * x, y: box.y + scale * y });
}

const said = (page: Page) => page.evaluate(() => voiceHeard.said.join('\n'));
const isSpeaking = (page: Page) => page.evaluate(() => voiceHeard.isSpeaking());

it('leads through all eight lessons and remembers them', { timeout: 120_000 }, async () => {
  const { page, finger, button, tap, sees } = await open('/guide');
  await tap('Почати уроки');

  await finger.tap(page.getByRole('checkbox', { name: 'Телефон у міцному тримачі' }));
  await sees('1 з 6');
  await tap('Далі: Що показує точка');

  await finger.tap(page.getByRole('radio', { name: 'Підміна' }));
  await sees('Показати, де ви за даними GPS');
  await tap('Далі: Поставте авто на мапу');

  const streets = await drawingUnder(button('Натисніть і утримуйте там, де авто'));
  await finger.hold(streets(300, 100));
  await tap('Я тут');
  await sees('Рухайте мапу, доки позначка не стане на авто.');
  // The map glides until the point that the finger held is in the middle, which puts the car here.
  const aside = streets(129, 325);
  await expect
    .poll(async () => {
      const { x, y, width, height } = (await page.locator('image').boundingBox())!;
      return Math.hypot(x + width / 2 - aside.x, y + height / 2 - aside.y);
    })
    .toBeLessThan(1);
  await finger.drag(streets(100, 250), streets(150, 140));
  await finger.lift();
  // No finger is at its next place at once.
  await page.waitForTimeout(500);
  await tap('Тут');
  await sees('Куди дивиться капот?');
  await finger.tapAt(streets(179, 120));
  await tap('Підтвердити');
  await sees('Готово. Далі точка рухатиметься');
  await tap('Далі: Коли рушаєте');
  await tap('Так, тут');
  await sees('Точка залишається там, де ви припаркувалися');
  await tap('Далі: Кнопка авто');

  await finger.tap(page.getByRole('radio', { name: 'Жовта' }));
  await sees('Увімкніть запалювання й зачекайте.');
  await tap('Далі: Коли в дорозі глушать GPS');

  await tap('Далі: Без адаптера');
  await tap('Поворот');
  await tap('Запустити поїздку');
  await sees('Авто: де воно насправді');
  await button('Призупинити').waitFor();
  await button('Запустити поїздку').waitFor();
  await sees('GPS повернувся.');
  await tap('Далі: Прокладіть маршрут');

  const town = await drawingUnder(button('Натисніть і утримуйте будь-де на мапі'));
  // The card with its close button comes up under the finger, which must not press it by leaving.
  await finger.hold(town(326, 415));
  await tap('Маршрут сюди');
  await sees('Поверніть праворуч');
  expect(await said(page)).toContain('right');
  await tap('Далі: Пошук');
  await tap('Робота');
  await tap('Почати навігацію');
  await sees('Поверніть ліворуч');
  await tap('Далі: Голосові підказки');

  await tap('Голосові підказки ввімкнено');
  await sees('Голос вимкнено: підказки лише на екрані.');
  await tap('Далі: Офлайн-мапи');

  await finger.tap(button('Завантажити').first());
  await finger.tap(button('Використовувати: Україна · уся країна'));
  await sees('Ви за межами регіону «Україна · уся країна»');
  await tap('Усі уроки пройдено');
  const allDone = 'Екскурсія й уроки · пройдено 8 з 8';
  await sees(allDone);

  await page.reload();
  await started(page);
  await sees(allDone);
  await finger.tap(page.getByRole('button', { name: 'Екскурсія мапою' }));
  await sees('Tour');
});

it('goes on with the lesson when the driver goes back in the middle of a drag', async () => {
  const { page, finger, button, tap, sees } = await open('/guide/lesson?id=place');
  const streets = await drawingUnder(button('Натисніть і утримуйте там, де авто'));
  await tap('Вказати позицію на мапі');
  await sees('Де авто?');
  await finger.drag(streets(100, 250), streets(150, 150));
  await page.keyboard.press('Escape');
  await sees('Натисніть і утримуйте там, де авто');
  await finger.lift();
  const title = page.getByText('Поставте авто на мапу');
  const before = (await title.boundingBox())!.y;
  await finger.drag({ x: 200, y: 800 }, { x: 200, y: 500 });
  await finger.lift();
  await expect.poll(async () => (await title.boundingBox())!.y).toBeLessThan(before - 100);
});

it('falls silent when the driver leaves the lesson that speaks', async () => {
  const { page, tap, sees } = await open('/guide/lesson?id=voice');
  const volume = page.getByRole('slider');
  await volume.focus();
  await volume.press('ArrowLeft');
  await expect.poll(() => isSpeaking(page)).toBe(true);
  await tap('Назад');
  await sees('Map');
  expect(await isSpeaking(page)).toBe(false);
});
