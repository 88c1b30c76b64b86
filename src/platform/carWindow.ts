import { isPhone } from './deviceDetails';
import { Emitter, type Unsubscribe } from './emitter';
import { PlatformError } from './errors';
import { spaceOf, type WindowSpace } from './windowSpace';

export interface CarWindowOptions {
  title: string;
  /** Points. */
  width: number;
  height: number;
}

/** A second window of the app that stands for the car's own screen. */
export interface CarWindow extends WindowSpace {
  /** Where `showComponent` draws. */
  host: unknown;
  /** Told once, whoever closed it: the user, also by reloading it, or the app, also by its own end. */
  onClosed(listener: () => void): Unsubscribe;
  close(): void;
}

/** Opens only within a tap, else it throws "denied". Null on phones, where the window would cover the app. */
export const openCarWindow: ((options: CarWindowOptions) => CarWindow) | null = isPhone ? null : open;

function open({ title, width, height }: CarWindowOptions): CarWindow {
  const view = window.open('about:blank', '_blank', `popup,width=${width},height=${height}`);
  if (!view) throw new PlatformError('denied', 'the browser opens a window only after a tap');
  view.document.title = title;
  copyLooks(view.document);
  const host = view.document.body.appendChild(view.document.createElement('div'));
  host.style.cssText = 'display:flex;height:100%';

  const closed = new Emitter();
  const close = () => {
    view.removeEventListener('pagehide', close);
    window.removeEventListener('pagehide', close);
    closed.emit();
    view.close();
  };
  view.addEventListener('pagehide', close);
  window.addEventListener('pagehide', close);
  return { ...spaceOf(view), host, onClosed: closed.on, close };
}

/** The page's language, colours, fonts and other styles. Those of react-native's parts follow with the first part. */
function copyLooks(to: Document): void {
  const { lang, style } = document.documentElement;
  to.documentElement.lang = lang;
  to.documentElement.style.colorScheme = style.colorScheme;
  for (const { cssRules, ownerNode } of document.styleSheets) {
    if (ownerNode instanceof Element && ownerNode.id === 'react-native-stylesheet') continue;
    // As rules: some styles were never written as text.
    const copy = to.head.appendChild(to.createElement('style'));
    copy.textContent = Array.from(cssRules, rule => rule.cssText).join('\n');
  }
}
