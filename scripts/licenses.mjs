// Node's own modules only.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The app's icons are drawn from this font ahead of the build. */
const DRAWN_FROM = 'node_modules/@expo-google-fonts/material-symbols/';

/** Some packages only name their licence: its text is that of these others. */
const MODELS = { MIT: 'node_modules/react', 'BSD-3-Clause': 'node_modules/pbf' };

const PACKAGE = /^node_modules\/(.+\/node_modules\/)?(@[^/]+\/)?[^/]+(?=\/)/;
const TEXT = /^(licen[sc]e|copying|notice)/i;

/**
 * Writes the licence texts of all packages of which a build holds something.
 *
 * @param {string} target
 * @param {string[]} files The files that went into the build.
 */
export function writeLicenses(target, files) {
  const packages = new Set([...files, DRAWN_FROM].flatMap(file => PACKAGE.exec(file)?.[0] ?? []));
  const namesByText = new Map();
  for (const folder of [...packages].sort()) {
    const about = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    for (const text of textsOf(folder, about))
      namesByText.set(text, [...(namesByText.get(text) ?? []), `${about.name} ${about.version}`]);
  }
  const parts = [...namesByText].map(([text, names]) => `${names.join(', ')}\n\n${text}\n`);
  writeFileSync(target, `Vurov contains work of others:\n\n${parts.join(`\n${'-'.repeat(80)}\n\n`)}`);
}

function textsOf(folder, { name, license, author }) {
  const texts = readTexts(folder);
  if (texts.length > 0) return texts;
  const model = MODELS[license];
  if (!model) throw new Error(`${name} has no licence text, and ${license} none in scripts/licenses.mjs`);
  const holder = author?.name ?? author ?? `the authors of ${name}`;
  return readTexts(model).map(text => text.replace(/^Copyright.*$/m, () => `Copyright (c) ${holder}`));
}

const readTexts = folder =>
  readdirSync(folder)
    .filter(name => TEXT.test(name))
    .map(name => readFileSync(join(folder, name), 'utf8').trim());
