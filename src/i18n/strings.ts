import { englishTexts } from './en/englishTexts';
import type { PlaceholderIn, StrayPlaceholders } from './placeholders';
import { ukrainianTexts } from './uk/ukrainianTexts';

export type TextKey = keyof typeof englishTexts;

/** Every text of one language, by key. */
export type StringTable = Readonly<Record<TextKey, string>>;

export const en: StringTable = englishTexts;

/** The texts of another language; the compiler names each key whose text has a placeholder that the English one lacks. */
function translated<Texts extends StringTable>(
  texts: Texts & Record<StrayPlaceholders<typeof englishTexts, Texts>, never>,
): StringTable {
  return texts;
}

export const uk = translated(ukrainianTexts);

/** A word that may stand in braces in a text. */
export type Placeholder = PlaceholderIn<(typeof englishTexts)[TextKey]>;

/** Puts the values in the place of the text's placeholders. A value is never searched for placeholders itself. */
export function fill(text: string, values: { readonly [Word in Placeholder]?: string | number }): string {
  return text.replace(/\{([a-z]+)\}/g, (braced, word: Placeholder) => String(values[word] ?? braced));
}
