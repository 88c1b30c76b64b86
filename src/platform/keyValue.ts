import { PlatformError } from './errors';
import { ask, call } from './store/client';
import { openTexts, type Texts } from './store/textJournal';

let texts: Texts | null = null;

/** Reads all texts into memory; part of `start`. */
export function openKeyValue(): void {
  texts = openTexts(call, 'file:///keyValue', (...all) => ask('write', all));
}

export function getText(key: string): string | null {
  return opened().get(key);
}

/** The text is on the disk when this returns. */
export function setText(key: string, text: string): void {
  opened().set(key, text);
}

/** For what is kept every few seconds: the page doesn't wait for the disk, and a full one is no error. */
export function setTextSoon(key: string, text: string): void {
  // A page that nobody sees may end at any moment, and what it only asked for might never be done.
  if (document.hidden) {
    try {
      setText(key, text);
      return;
    } catch {
      // It is told below.
    }
  }
  opened().setSoon(key, text);
}

export async function getTextAsync(key: string): Promise<string | null> {
  return getText(key);
}

export async function setTextAsync(key: string, text: string): Promise<void> {
  setText(key, text);
}

function opened(): Texts {
  if (!texts)
    throw new PlatformError('unavailable', 'the key-value store is not open yet: start() comes first');
  return texts;
}
