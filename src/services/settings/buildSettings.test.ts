/*
 * Checks how build settings are read and how the addresses of the side-loading source and the
 * privacy policy are formed.
 */
import { expect, it } from 'vitest';
import type { Language } from '../../i18n/languages';
import { fake } from '../../platform/device.memory';
import { altStoreSource, extraString, privacyPolicyUrl } from './buildSettings';

// "updatesOrigin" is not among the extras, so it stands for the absent key beside the empty one.
it('takes an empty text for none', () => {
  fake.setExtras({ supportEmail: '', distribution: 'store' });
  expect(['supportEmail', 'distribution', 'updatesOrigin'].map(extraString)).toEqual([null, 'store', null]);
});

it('has a side-loading source only outside the stores', () => {
  expect(altStoreSource('https://maps.test', false)).toBe('https://maps.test/altstore.json');
  expect([altStoreSource('https://maps.test', true), altStoreSource(null, false)]).toEqual([null, null]);
});

// The suffix goes in only before "PRIVACY.md" or "privacy.html", in just that case; "/about"
// matches neither and stays as it is.
it.each<[Language, string, string]>([
  ['uk', 'https://a.test/privacy.html', 'https://a.test/privacy.uk.html'],
  ['en', 'https://a.test/privacy.html', 'https://a.test/privacy.html'],
  ['uk', 'https://a.test/PRIVACY.md', 'https://a.test/PRIVACY.uk.md'],
  ['uk', 'https://a.test/about', 'https://a.test/about'],
])('offers readers of "%s" the policy %s as %s', (language, url, expected) => {
  expect(privacyPolicyUrl(language, url)).toBe(expected);
});
