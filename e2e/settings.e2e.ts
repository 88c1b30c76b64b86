import { readFileSync } from 'node:fs';
import { md5 } from 'hash-wasm';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { UploadServer } from '../src/triplog/upload/testing/uploadServer';
import { PHONE, SEEN } from './browser';
import { started } from './buildPage';
import { fingerOn, isOnTop } from './finger';
import { testPage } from './testPage';

const app = testPage('settings', {
  twins: ['device', 'modules/positionShare'],
  folders: { '/maps/': 'build/maps' },
});

// After a while the app looks for a newer build by itself.
beforeAll(() =>
  app.browser.context.route('**/apps/android/latest.json', route => route.fulfill({ json: null })),
);

const SCREENS = [
  '/more/settings',
  '/more/recorder',
  '/more/update',
  '/more/navigators',
  '/more/developer',
  '/debug-terminal',
  '/trips',
];

it.each([
  { language: 'uk', dark: true },
  { language: 'en', dark: false },
])('fits every screen into a narrow phone: %o', async view => {
  const page = await app.open({ ...view, size: { width: 320, height: 700 } });
  const beside: Record<string, string[]> = {};
  for (const path of SCREENS) {
    await page.evaluate(path => settingsPage.router.replace(path), path);
    await page.waitForURL(`**${path}`);
    await page.getByRole('heading').filter(SEEN).first().waitFor();
    beside[path] = await page.locator('#root *').evaluateAll(parts =>
      parts.flatMap(part => {
        const { left, right } = part.getBoundingClientRect();
        return left < -1 || right > innerWidth + 1 ? part.outerHTML.slice(0, 200) : [];
      }),
    );
  }
  expect(beside).toEqual(Object.fromEntries(SCREENS.map(path => [path, []])));
  expect(app.browser.errors).toEqual([]);
});

/** In the page: the words that stand on more than one line. */
function brokenWords(): string[] {
  const texts = document.createTreeWalker(document.querySelector('#root')!, NodeFilter.SHOW_TEXT);
  const broken: string[] = [];
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    for (const { 0: word, index } of text.data.matchAll(/[\p{L}’]+/gu)) {
      const range = new Range();
      range.setStart(text, index);
      range.setEnd(text, index + word.length);
      if (new Set([...range.getClientRects()].map(({ top }) => top)).size > 1) broken.push(word);
    }
  }
  return broken;
}

it('breaks no word in two where the driver wants large text', async () => {
  const page = await app.open({ language: 'uk', size: { width: 320, height: 700 } });
  await page.addStyleTag({ content: 'html { font-size: 24px }' });
  const broken: Record<string, string[]> = {};
  for (const path of ['/more', ...SCREENS]) {
    await page.evaluate(path => settingsPage.router.replace(path), path);
    await page.waitForURL(`**${path}`);
    await page.getByRole('heading').filter(SEEN).first().waitFor();
    broken[path] = await page.evaluate(brokenWords);
  }
  expect(Object.values(broken).flat()).toEqual([]);
});

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

it('keeps every setting, and turns the running services at once', async () => {
  const page = await app.open({ path: '/more/settings', size: PHONE });
  const switches = await page.getByRole('switch').all();
  // Backwards: the first of the car's switches hides those that need it.
  for (const row of switches.reverse()) await row.click({ force: true });
  await page.getByText('Škoda Audio').waitFor();
  await press(page, 'Allow location access all the time');
  await press(page, 'Not now');
  const volume = page.getByRole('slider');
  await volume.focus();
  await volume.press('ArrowLeft');
  await page.getByText('70%').waitFor();
  // The last of each choice.
  const unchosen = page.locator('[aria-pressed="false"]:last-child');
  while ((await unchosen.count()) > 0) await unchosen.first().click();

  const read = () =>
    page.evaluate(() => {
      const { wheelSpeed, wheelYaw, carReports } = settingsPage.getRuntime().getDevSettings();
      const inputs = [...document.querySelectorAll('input')];
      return {
        car: [wheelSpeed, wheelYaw, carReports],
        chosen: [...document.querySelectorAll('[aria-pressed="true"]')].map(({ textContent }) => textContent),
        volume: inputs.find(({ type }) => type === 'range')!.value,
        // The last one is the phone's.
        switches: inputs
          .filter(({ type }) => type === 'checkbox')
          .map(({ checked }) => checked)
          .slice(0, -1),
      };
    });
  const set = {
    car: [false, false, false],
    chosen: ['Українська', 'Темна', 'Вимкнено', 'Чоловічий', '+20'],
    volume: '7',
    switches: [true, false, false, false],
  };
  expect(await read()).toEqual(set);
  await page.reload();
  await started(page);
  expect(await read()).toEqual(set);
});

it('brings a newer build of the app to the phone’s installer', async () => {
  const page = await app.open({ path: '/more/update', size: PHONE });
  const content = 'a newer build';
  const record = {
    build: 57,
    version: '1.4.2',
    runtime: '2',
    platform: 'ios',
    date: '2025-03-14T07:15:00Z',
    file: 'vurov.ipa',
    size: content.length,
    md5: await md5(content),
    notes: ['Calmer turns'],
  };
  await page.route('**/apps/ios/latest.json', route => route.fulfill({ json: record }));
  await page.route('**/apps/ios/vurov.ipa', route => route.fulfill({ body: content }));
  await page.evaluate(() => settingsPage.device.setPlatform('ios'));
  await press(page, 'Check now');
  await page.getByText('New version: 1.4.2 (build 57)').waitFor();
  const shared = page.waitForEvent('download');
  await press(page, 'Share IPA');
  expect(readFileSync(await (await shared).path(), 'utf8')).toBe(content);
});

it('records a trip by hand, lists and saves it, and sends it for a tester', async () => {
  const page = await app.open({ path: '/more/recorder', size: PHONE });
  const uploads = new UploadServer({ dufermokavtinez: { name: 'anna' } });
  await page.route('**/upload/**', async route => {
    const request = route.request();
    const answer = uploads.answer({
      method: request.method(),
      path: new URL(request.url()).pathname.slice('/upload'.length),
      headers: request.headers(),
      body: request.postDataBuffer() ?? new Uint8Array(),
    });
    await (answer === 'cut' ? route.abort() : route.fulfill(answer));
  });
  await press(page, 'Start manual trip');
  await press(page, 'Add marker');
  await press(page, 'Stop trip');
  await press(page, 'Trips');
  const saved = page.waitForEvent('download');
  await press(page, 'Share');
  expect((await saved).suggestedFilename()).toMatch(/_manual\.ulg$/);
  const packed = page.waitForEvent('download');
  await press(page, 'Share all');
  expect((await packed).suggestedFilename()).toMatch(/^zel-trips-.*\.zip$/);
  await page.goBack();

  await page.getByLabel('Code from the developer').fill('Dufer mokav tinez');
  await page.keyboard.press('Enter');
  await press(page, 'Send logs');
  await expect.poll(() => uploads.logs.size).toBe(1);
  await page.getByText('Everything is sent.').waitFor();
  await press(page, 'Turn off upload');
  await page.getByLabel('Code from the developer').waitFor();
  expect(app.browser.errors).toEqual([]);
});

it('leads links to the developer tools to the map until the driver has found them', async () => {
  const page = await app.open({ path: '/more/developer?store', size: PHONE });
  const visit = (path: string) => page.goto(new URL(path, page.url()).href);
  await page.waitForURL(url => url.pathname === '/');
  await visit('/more/settings?store');
  for (let tap = 0; tap < 7; tap++) await page.getByText('Version', { exact: true }).click();
  await visit('/more/developer?store');
  await page.getByRole('heading', { name: 'Developer' }).waitFor();
  expect(app.browser.errors).toEqual([]);
});

it('says what each first question is about on a phone held sideways', async () => {
  await app.browser.context.grantPermissions(['geolocation']);
  const page = await app.open({ path: '/onboarding', size: { width: 640, height: 320 } });
  const finger = await fingerOn(page);
  const hidden: string[] = [];
  for (const answer of ['Get started', 'Continue', 'Skip for now', 'Not now', 'Done']) {
    const way = page.getByRole('button', { name: answer, exact: true });
    await way.waitFor();
    if (!(await page.getByRole('heading').filter(SEEN).evaluate(isOnTop))) hidden.push(answer);
    await finger.tap(way);
  }
  // The other screens are tried by somebody who has not allowed it yet.
  await app.browser.context.clearPermissions();
  expect(hidden).toEqual([]);
});
