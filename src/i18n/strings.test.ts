/*
 * Guards the text tables against mistakes that the types don't catch: keys repeated between areas,
 * look-alike letters, lists of the wrong length and notes that quote an outdated button label.
 * Most checks run over both languages and compare a list of offenders with an empty one, so a
 * failure shows the texts or keys to mend. The last test covers `fill`, which puts values into the
 * placeholders.
 */
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { en, fill, type StringTable, type TextKey, uk } from './strings';

/**
 * Pairs of key and text from both languages in one list, so a key appears twice, once for each
 * language.
 */
const entries = [en, uk].flatMap(table => Object.entries(table));

// The folder itself is the list of areas, so a new area whose texts were never added to the table
// fails here. Files whose names start with 'english' are left out. Keys are compared as sorted
// lists, not sets: a key found in two areas is counted twice here but once in the table, which
// would otherwise hide that one text had replaced the other. Everything an area file exports is
// taken for a table of texts.
test('every area of texts is in the table, and no key stands in two areas', async () => {
  const files = readdirSync(new URL('en', import.meta.url)).map(file => file.replace('.ts', ''));
  const areas = files.filter(file => !file.startsWith('english'));
  const modules: object[] = await Promise.all(areas.map(area => import(`./en/${area}.ts`)));
  const keys = modules.flatMap(module => Object.values(module)).flatMap(texts => Object.keys(texts));
  expect(keys.toSorted()).toEqual(Object.keys(en).toSorted());
});

// Any Latin letter directly beside a Cyrillic one is reported, in either order and either case.
// Placeholders are Latin even in Ukrainian texts, so they become a space first, which also keeps
// the letters around them from touching. "AT-команда" passes because of its hyphen.
test('no word mixes Latin and Cyrillic letters that look alike', () => {
  const mixed = entries.filter(([, text]) =>
    /[a-z][а-яіїєґ]|[а-яіїєґ][a-z]/i.test(text.replace(/\{\w+\}/g, ' ')),
  );
  expect(mixed).toEqual([]);
});

// The back reference looks for the same braced word again later in the text, and the `s` flag lets
// the search cross line breaks. In Ukrainian the straight apostrophe is refused in favour of the
// typographic one, as in "пам’ять".
test('a placeholder stands once in its text, and Ukrainian words have real apostrophes', () => {
  expect(entries.filter(([, text]) => /(\{\w+\}).*\1/s.test(text))).toEqual([]);
  expect(Object.entries(uk).filter(([, text]) => text.includes("'"))).toEqual([]);
});

// These texts pack a list into one string, and each language needs the same number of items. A
// separator left at the end counts too, since splitting then yields an extra empty item.
test.each([
  ['weekdaysShort', ' ', 7],
  ['sayDistances', '|', 11],
  ['sayOrdinals', '|', 6],
] as const)('%s is a list', (key, separator, length) => {
  for (const table of [en, uk]) expect(table[key].split(separator)).toHaveLength(length);
});

// The first key of each row is a text that tells the user where to tap or look; the rest are the
// labels it must quote. Add a row when a new text names a button or screen, so that renaming the
// label later can't leave the text behind.
test.each<[TextKey, ...TextKey[]]>([
  ['adapterUnknown', 'copyGattDump'],
  ['appUpdateInstallNote', 'appUpdateInstall'],
  ['appUpdateAltStoreNote', 'appUpdateOpenAltStore'],
  ['buildings3dNote', 'buildings3dPhone'],
  ['carCheckConnect', 'vehicle', 'connect'],
  ['carDrivingMeans', 'more'],
  ['carDrivingYou', 'vehicle'],
  ['fwReleased', 'fwReconnect'],
  ['mapCheckEnded', 'resume', 'cancel'],
  ['mapsNeedNewerApp', 'more', 'appUpdate'],
  ['obGuideNote', 'more', 'guideTitle'],
  ['pairHintAndroid', 'pairMfi'],
  ['placeOnCar', 'placeHere'],
  ['placePinBody', 'placeMeHere'],
  ['placeStartStep', 'poseNo'],
  ['placeStep3', 'placeMeHere', 'placeOffer'],
  ['poseNoBody', 'placeHere'],
  ['privacyMessage', 'settings', 'vehicle', 'more', 'tripRecorder'],
  ['regionUnknownBody', 'downloads'],
  ['routeNoRoadGraph', 'downloads'],
  ['searchDamaged', 'downloads'],
  ['searchNeedsData', 'downloads'],
  ['tourCarBody', 'driving'],
  ['tourHoldBody', 'placeMeHere'],
  ['tourMoreBody', 'more', 'guideTitle'],
  ['wheelYawNote', 'turnsFrom', 'turnsFromWheels'],
])('%s calls a button or screen by its own label', (text, ...labels) => {
  // The match is exact, including case and word endings, so a Ukrainian sentence has to quote the
  // label undeclined. The labels left over are returned as keys, separately for each language.
  const unnamed = (table: StringTable) => labels.filter(label => !table[text].includes(table[label]));
  expect([unnamed(en), unnamed(uk)]).toEqual([[], []]);
});

// A place name may contain anything. "$&" and "$'" have a special meaning in a replacement string,
// but not in the result of a replacer function, which `fill` uses. The "{n}" inside the name also
// stays, because the text is scanned once and inserted values are not scanned again. In the second
// case 0 is a real value and is shown, while the missing total leaves its braces.
test('values go in as they are, whatever a map calls its places', () => {
  expect(fill('{name}, {n}', { name: "$& {n} $'", n: 7 })).toBe("$& {n} $', 7");
  expect(fill('{done} of {total}', { done: 0 })).toBe('0 of {total}');
});
