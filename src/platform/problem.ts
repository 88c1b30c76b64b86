import { PlatformError } from './errors';
import { pageLanguage } from './language';

/** What keeps the app from running at all. */
export type Problem = 'elsewhere' | 'storage' | 'isolation' | 'space' | 'graphics' | 'crashed';

type Sentences = [title: string, remedy: string];

const TEXTS: Record<'en' | 'uk', Record<Problem | 'reload', Sentences>> = {
  en: {
    elsewhere: [
      'Vurov is open in another tab',
      'It runs in one tab at a time. Reload this page to go on here.',
    ],
    storage: [
      'Vurov can’t store its maps in this browser',
      'Leave private browsing, or open Vurov in a current version of Chrome.',
    ],
    isolation: [
      'Vurov can’t start at this address',
      'Open it in a current version of Chrome, at an address that begins with https.',
    ],
    space: [
      'There is no space left on this device',
      'Delete files that you no longer need, then reload this page.',
    ],
    graphics: [
      'This browser can’t draw the map',
      'Turn on graphics acceleration in the browser’s system settings, then reload this page.',
    ],
    crashed: [
      'Vurov has stopped',
      'Reload this page. If that doesn’t help, close the browser and open it again.',
    ],
    reload: ['Reload', ''],
  },
  uk: {
    elsewhere: [
      'Vurov відкрито в іншій вкладці',
      'Він працює лише в одній вкладці. Щоб продовжити тут, оновіть сторінку.',
    ],
    storage: [
      'Vurov не може зберегти карти в цьому браузері',
      'Вийдіть з приватного режиму або відкрийте Vurov у новій версії Chrome.',
    ],
    isolation: [
      'Vurov не може запуститися за цією адресою',
      'Відкрийте його в новій версії Chrome за адресою, що починається з https.',
    ],
    space: ['На пристрої не залишилося місця', 'Видаліть непотрібні файли й оновіть сторінку.'],
    graphics: [
      'Цей браузер не може намалювати карту',
      'Увімкніть графічне прискорення в налаштуваннях браузера й оновіть сторінку.',
    ],
    crashed: [
      'Vurov зупинився',
      'Оновіть сторінку. Якщо це не допоможе, закрийте браузер і відкрийте знову.',
    ],
    reload: ['Оновити', ''],
  },
};

const STYLE = `
.problem { position: fixed; inset: 0; z-index: 2147483647; display: grid; place-content: center; justify-items: center;
  gap: 16px; padding: 24px; text-align: center; font: 17px/1.45 system-ui, sans-serif; color-scheme: light dark;
  color: light-dark(#16202b, #eef2f6); background: light-dark(#F5F4F1, #121211); }
.problem h1 { max-width: 22em; margin: 0; font-size: 22px; line-height: 1.3; text-wrap: balance; }
.problem p { max-width: 30em; margin: 0; text-wrap: balance; }
.problem button { margin-top: 8px; padding: 12px 28px; border: 0; border-radius: 12px; font: inherit; font-weight: 600;
  color: #fff; background: #1668d6; }
`;

/** Covers the page with a plain sentence that says what to do. Works without React, fonts and files. */
export function showProblem(problem: Problem): void {
  const texts = TEXTS[pageLanguage()];
  const [title, remedy] = texts[problem];
  const box = element('div', '');
  box.className = 'problem';
  box.setAttribute('role', 'alert');
  const reload = element('button', texts.reload[0]);
  reload.onclick = () => location.reload();
  box.append(element('style', STYLE), element('h1', title), element('p', remedy), reload);
  document.querySelector('.problem')?.remove();
  document.body.append(box);
  reload.focus();
}

/** React takes everything off the page after an error that nothing caught. */
export function watchForBlankPage(): void {
  const look = () => {
    if (!document.querySelector('#root')?.hasChildNodes()) showProblem('crashed');
  };
  // Late enough for an app that is only about to appear.
  addEventListener('error', () => setTimeout(look, 2000));
}

/** Finds the sentence for an error that ended the start. */
export function problemOf(error: unknown): Problem {
  if (error instanceof PlatformError && error.kind === 'space') return 'space';
  if (error instanceof PlatformError && error.kind === 'unavailable') return 'storage';
  return 'crashed';
}

function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  text: string,
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name);
  made.textContent = text;
  return made;
}
