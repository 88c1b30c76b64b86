/*
 * Pins the fingerprints of a small fixed catalog, so a change to the hash, the joined text or the
 * sort order fails here.
 */
import { expect, it } from 'vitest';
import type { MapCatalog } from './catalog';
import { commonFingerprint, releaseFingerprint } from './releases';

const file = (letter: string) => ({ asset: letter, size: 1, md5: letter.repeat(32) });
const catalog: MapCatalog = {
  format: 2,
  osm_date: '2026-01-01',
  baseUrl: '',
  common: [
    { path: 'a.json', ...file('a') },
    { path: 'B.json', ...file('b') },
  ],
  regions: [
    { ...file('c'), region: 'odesa', name: { uk: '', en: '' }, bounds: [0, 0, 0, 0], graph: file('d') },
  ],
};

it('names a release as earlier versions did and whatever language the phone sorts by', () => {
  // By code units `B.json` (66) comes before `a.json` (97); a language-aware sort would put
  // `a.json` first and give another hash.
  expect(commonFingerprint(catalog)).toBe('a8f7f736');
  expect(releaseFingerprint(catalog, 'odesa')).toBe('ab81797d');
  expect(releaseFingerprint(catalog, 'lviv')).toBeNull();
});
