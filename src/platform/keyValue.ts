import { PlatformError } from './errors';
import { call, readAt } from './store/client';
import { SETTINGS } from './store/pageDisk';
import { openTexts, type Texts } from './store/textJournal';

let texts: Texts | null = null;

/** Reads all texts into memory; part of `start`. */
export async function openKeyValue(): Promise<void> {
  const found = call('exists', SETTINGS) ? new Uint8Array(await readAt(SETTINGS, 0, Infinity)) : null;
  texts = openTexts(call, SETTINGS, found);
}

export function getText(key: string): string | null {
  return opened().get(key);
}

/** The disk has the text a moment later. Throws when it has no room left. */
export function setText(key: string, text: string): void {
  opened().set(key, text);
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
