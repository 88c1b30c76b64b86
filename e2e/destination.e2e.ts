import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { buttonIn, ODESA, openApp, PHONE, passSetUp, type RunningApp, SEEN } from './browser';

const HOUSE = 'Shevchenka Avenue, 29';
const STREET = 'Henuezka Street';

let app: RunningApp;
let page: Page;

beforeAll(async () => {
  app = await openApp({ at: ODESA, size: PHONE });
  page = app.page;
  await passSetUp(page);
  // The region is there as soon as it is drawn.
  await page.waitForSelector('.maplibregl-map');
  await page.goto(`${app.url}/route`);
  // A new fix: the browser keeps old ones.
  await app.context.setGeolocation({ ...ODESA, accuracy: 9 });
});
afterAll(() => app.close());

const button = (name: string | RegExp) => buttonIn(page, name);
const field = () => page.getByRole('textbox').filter(SEEN);
const handle = (name: string) => page.getByLabel(`Drag to move ${name}`, { exact: true }).filter(SEEN);
/** The trip as the screen lists it, by its handles. */
const listed = () =>
  page
    .getByLabel(/^Drag to move /)
    .filter(SEEN)
    .evaluateAll(handles => handles.map(({ ariaLabel }) => ariaLabel!.replace('Drag to move ', '')));

async function grab(name: string) {
  await handle(name).scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await handle(name).boundingBox())!;
  const [left, top] = [x + width / 2, y + height / 2];
  await page.mouse.move(left, top);
  await page.mouse.down();
  return (dy: number) => page.mouse.move(left, top + dy, { steps: 5 });
}

it('leads from a misspelt address to a trip with a stop', async () => {
  await field().pressSequentially('Шевчнка 29');
  await button(HOUSE).click();
  await button('entrance 3').click();
  await button('Add a stop').click();

  await field().pressSequentially('Генуезька');
  await button(new RegExp(`^${STREET}.*(min|on the way)`)).click();
  await expect.poll(listed).toEqual([STREET, `${HOUSE}, entrance 3`]);
  await page.getByText(/^arrive \d+:\d\d$/).waitFor();
});

it('takes a café on the way as another stop', async () => {
  await button('Cafés').click();
  const name = 'Booblik';
  await button(new RegExp(`^${name}.*(min|on the way)`)).click();
  await expect.poll(listed).toContain(name);
  expect(await listed()).toHaveLength(3);
});

it('puts the trip into the order that the rows are dragged to', async () => {
  const [first, second, destination] = await listed();
  const drag = await grab(destination);
  await drag(-300);
  await page.mouse.up();
  await expect.poll(listed).toEqual([destination, first, second]);

  await handle(destination).press('ArrowDown');
  await expect.poll(listed).toEqual([first, destination, second]);
});

it('moves nothing when a stop is reached under the finger', async () => {
  const [, second, destination] = await listed();
  const drag = await grab(second);
  await drag(150);
  await page.evaluate(() => {
    const { routes } = __getRuntime!();
    routes.removeStop(routes.getSnapshot()!.stops[0].key);
  });
  await expect.poll(listed).toEqual([second, destination]);
  await drag(300);
  await page.mouse.up();
  expect(await listed()).toEqual([second, destination]);
  expect(app.errors).toEqual([]);
});
