/**
 * Draws the app's icons out of the Material Symbols font into `src/platform/symbolIcon/shapes.ts`. The font itself weighs a megabyte.
 * After adding a name to the list: `npx tsx scripts/drawIcons.ts`
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { parse } from 'opentype.js';

const NAMES = `
  satellite_alt gpp_maybe sync gps_off directions_car alt_route more_horiz my_location navigation
  location_searching search chevron_right bluetooth download map tune monitoring settings lock check_circle
  radio_button_checked radio_button_unchecked close delete arrow_back location_off location_on straight
  turn_right turn_left turn_slight_right turn_slight_left turn_sharp_right turn_sharp_left fork_right fork_left
  u_turn_left roundabout_left flag place home work star star_border history volume_up volume_off airplay
  menu_book phone_iphone play_arrow pause check system_update install_mobile refresh open_in_new ios_share
  speed_camera local_gas_station ev_station local_cafe restaurant local_pharmacy local_parking add drag_handle
  undo
`
  .trim()
  .split(/\s+/);

/** Told apart from their outlined twins only by the filling. */
const FILLED = ['star'];

const { resolve } = createRequire(import.meta.url);
const codes: Record<string, number> = JSON.parse(
  readFileSync(join(dirname(resolve('expo-symbols')), 'android/symbols.json'), 'utf8'),
);
const [outlined, filled] = ['400Regular', '400Regular_Filled'].map(face => {
  const file = readFileSync(
    resolve(`@expo-google-fonts/material-symbols/${face}/MaterialSymbols_${face}.ttf`),
  );
  return parse(file.buffer.slice(file.byteOffset, file.byteOffset + file.byteLength));
});
const box = outlined.unitsPerEm;

const shapes = NAMES.map(name => {
  const code = codes[name];
  if (code === undefined) throw new Error(`Material Symbols has no "${name}"`);
  const font = FILLED.includes(name) ? filled : outlined;
  const glyph = font.charToGlyph(String.fromCodePoint(code));
  // At its own size every point of the font falls on a whole number.
  const path = glyph.getPath(0, box, box).toPathData(0);
  return `  ${name}: '${path}',\n`;
});

writeFileSync(
  new URL('../src/platform/symbolIcon/shapes.ts', import.meta.url),
  `// biome-ignore-all format: drawn by scripts/drawIcons.ts
/** Material Symbols by Google, Apache License 2.0. */
export const ICON_BOX = ${box};

export const ICON_SHAPES = {
${shapes.join('')}};
`,
);
