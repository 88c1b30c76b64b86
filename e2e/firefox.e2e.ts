import { expect, it, onTestFinished } from 'vitest';
import { findProgram } from '../scripts/programs.mjs';
import { en } from '../src/i18n/strings';
import { FIRST_ANSWERS, serveApp } from './browser';
import { openFirefox } from './firefox';

const program = findProgram(['firefox-esr']);

it.skipIf(!program)('shows a newcomer the dot on the map in Firefox', async () => {
  const { url, close } = await serveApp();
  onTestFinished(close);
  const inPage = await openFirefox(program!, url);
  for (const key of FIRST_ANSWERS) await expect.poll(() => inPage(press, en[key])).toBe(en[key]);
  await expect.poll(() => inPage(findDot)).toBe('dot');
});

/** Without that button, this answers with what is there. */
function press(name: string): string | null {
  const buttons = [...document.querySelectorAll('button')];
  const button = buttons.find(button => button.textContent === name && button.checkVisibility());
  button?.click();
  return button ? name : document.querySelector('#root')!.textContent;
}

/** There is a map only once one is installed. */
function findDot(): string | null {
  const dot = document.querySelector('.maplibregl-map circle');
  return dot?.checkVisibility() ? 'dot' : document.querySelector('#root')!.textContent;
}
