import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { uk } from '../src/i18n/strings';
import { ODESA, openApp, PHONE, passSetUp, type RunningApp, SEEN } from './browser';
import { fingerOn } from './finger';

let app: RunningApp;
let page: Page;
let finger: Awaited<ReturnType<typeof fingerOn>>;

declare global {
  /** The last clip that the page has played. */
  var lastSound: HTMLMediaElement | undefined;
}

function keepLastSound(): void {
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function () {
    globalThis.lastSound = this;
    return play.call(this);
  };
}

beforeAll(async () => {
  app = await openApp({
    at: ODESA,
    size: PHONE,
    language: 'uk',
    before: page => page.addInitScript(keepLastSound),
  });
  page = app.page;
  await passSetUp(page, uk);
  finger = await fingerOn(page);
});
afterAll(() => app.close());

const button = (name: string) => page.getByRole('button', { name, exact: true }).filter(SEEN).first();
const tap = (name: string) => finger.tap(button(name));
const choose = (name: string) => finger.tap(page.getByRole('radio', { name }));
const sees = (text: string | RegExp) => page.getByText(text).filter(SEEN).first().waitFor();
const isSpeaking = () => page.evaluate(() => globalThis.lastSound?.paused === false);

/** Tells the app where it is until it shows this: a place from before the app asked would never reach it. */
async function locate(shown: string) {
  let { accuracy } = ODESA;
  const tell = async () => {
    await app.context.setGeolocation({ ...ODESA, accuracy: ++accuracy });
    return page.getByText(shown).filter(SEEN).isVisible();
  };
  await expect.poll(tell, { interval: 500 }).toBe(true);
}

/** Finds points of a lesson's drawing in the window, by an element that covers it. */
async function drawingUnder(surface: Locator) {
  await surface.scrollIntoViewIfNeeded();
  const box = (await surface.boundingBox())!;
  const scale = box.width / 358;
  return (x: number, y: number) => ({ x: box.x + scale * x, y: box.y + scale * y });
}

it('leads from the map through all eight lessons, and remembers them', async () => {
  await locate(uk.tourInviteTitle);
  await tap('Не зараз');
  await tap('Почати уроки');

  await sees('Урок 1 з 8');
  await sees(/· готово офлайн/);
  const holder = page.getByRole('checkbox', { name: 'Телефон у міцному тримачі' });
  await finger.tap(holder);
  await expect.poll(() => holder.isChecked()).toBe(true);
  await tap('Далі: Що показує точка');

  await choose('Підміна');
  await sees('Показати, де ви за даними GPS');
  await tap('Далі: Поставте авто на мапу');

  const streets = await drawingUnder(button('Натисніть і утримуйте там, де авто'));
  // The card's close button comes up under the finger, which must not press it by leaving.
  await finger.hold(streets(317, 284));
  await tap('Я тут');
  await sees('Рухайте мапу, доки позначка не стане на авто.');
  const carComesTo = ({ x, y }: { x: number; y: number }) =>
    expect
      .poll(async () => {
        const car = (await page.locator('image').boundingBox())!;
        return Math.hypot(car.x + car.width / 2 - x, car.y + car.height / 2 - y);
      })
      .toBeLessThan(1);
  // The map glides until the point that the finger held is in the middle.
  await carComesTo(streets(112, 141));
  await finger.drag(streets(100, 100), streets(160, 170));
  await finger.lift();
  await carComesTo(streets(179, 215));
  await tap('Тут');
  await sees('Куди дивиться капот?');
  await finger.tapAt(streets(179, 120));
  await tap('Підтвердити');
  await sees('Готово. Далі точка рухатиметься');
  await tap('Далі: Коли рушаєте');
  await tap('Так, тут');
  await sees('Точка залишається там, де ви припаркувалися');
  await tap('Далі: Кнопка авто');

  await choose('Жовта');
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
  await finger.hold(town(326, 415));
  await tap('Маршрут сюди');
  await sees('Поверніть праворуч');
  await expect.poll(isSpeaking).toBe(true);
  await tap('Далі: Пошук');
  await tap('Робота');
  await tap('Почати навігацію');
  await sees('Поверніть ліворуч');
  await tap('Далі: Голосові підказки');

  await tap('Голосові підказки ввімкнено');
  await sees('Голос вимкнено: підказки лише на екрані.');
  await tap('Далі: Офлайн-мапи');

  await finger.tap(button('Завантажити'));
  await finger.tap(button('Використовувати: Україна · уся країна'));
  await sees('Ви за межами регіону «Україна · уся країна»');
  await tap('Усі уроки пройдено');
  await sees('Екскурсія й уроки · пройдено 8 з 8');

  await page.reload();
  await sees('Екскурсія й уроки · пройдено 8 з 8');
  expect(
    await page
      .getByRole('button', { name: /^Готово/ })
      .filter(SEEN)
      .count(),
  ).toBe(8);
  await finger.tap(page.getByRole('button', { name: 'Екскурсія мапою' }));
  await locate(uk.tourStatusTitle);
});

it('goes on with the lesson when the driver goes back in the middle of a drag', async () => {
  await page.goto(`${app.url}/guide/lesson?id=place`);
  const streets = await drawingUnder(button('Натисніть і утримуйте там, де авто'));
  await tap('Вказати позицію на мапі');
  const title = page.getByText('Де авто?');
  const { x } = (await title.boundingBox())!;
  // As a screen reader does. The map reaches far beyond its frame.
  await button('Тут').evaluate(here => here.scrollIntoView({ inline: 'start', block: 'nearest' }));
  expect((await title.boundingBox())!.x).toBe(x);
  await finger.drag(streets(100, 250), streets(150, 150));
  await page.keyboard.press('Escape');
  await sees('Натисніть і утримуйте там, де авто');
  await finger.lift();
  const heading = page.getByText('Поставте авто на мапу').filter(SEEN);
  const before = (await heading.boundingBox())!.y;
  await finger.drag({ x: 200, y: 800 }, { x: 200, y: 500 });
  await finger.lift();
  await expect.poll(async () => (await heading.boundingBox())!.y).toBeLessThan(before - 100);
});

it('falls silent when the driver leaves the lesson that speaks', async () => {
  await page.goto(`${app.url}/guide/lesson?id=voice`);
  const volume = page.getByRole('slider');
  await volume.focus();
  await volume.press('ArrowLeft');
  await expect.poll(isSpeaking).toBe(true);
  await tap('Назад');
  await page.locator('.maplibregl-map').filter(SEEN).waitFor();
  expect(await isSpeaking()).toBe(false);
});
