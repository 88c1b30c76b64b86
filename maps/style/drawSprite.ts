/**
 * Draws the map's icons to `sprite/`, once at normal and once at double size. Run it after a change here:
 *
 *     npx tsx maps/style/drawSprite.ts
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { Resvg } from '@resvg/resvg-js';

const ICON_PT = 19;
/**
 * Badges reach the edge of their cell, so this empty strip keeps neighbours on the sheet apart.
 */
const GAP_PT = 1;
const COLUMNS = 8;

/** Pictograms of the Maki set by icon name, which is a class or subclass of places in the tiles. */
const PLACES: { color: string; icons: Record<string, string> }[] = [
  {
    color: '#2f5f9e',
    icons: {
      fuel: 'fuel',
      charging_station: 'charging-station',
      parking: 'parking',
      car: 'car-repair',
      car_wash: 'car',
    },
  },
  {
    color: '#4a7fb5',
    icons: {
      railway: 'rail',
      subway: 'rail-metro',
      subway_entrance: 'rail-metro',
      tram_stop: 'rail-light',
      bus: 'bus',
      ferry_terminal: 'ferry',
      airport: 'airport',
    },
  },
  { color: '#c4514c', icons: { hospital: 'hospital', pharmacy: 'pharmacy' } },
  { color: '#4c8a55', icons: { park: 'park', zoo: 'zoo', stadium: 'stadium', cemetery: 'cemetery' } },
  {
    color: '#b5713a',
    icons: { restaurant: 'restaurant', fast_food: 'fast-food', cafe: 'cafe', bar: 'bar' },
  },
  { color: '#8563a8', icons: { grocery: 'grocery', shop: 'shop', lodging: 'lodging' } },
  {
    color: '#8a6f4d',
    icons: {
      museum: 'museum',
      theatre: 'theatre',
      cinema: 'cinema',
      attraction: 'attraction',
      monument: 'monument',
      place_of_worship: 'place-of-worship',
    },
  },
  {
    color: '#667085',
    icons: {
      police: 'police',
      town_hall: 'town-hall',
      college: 'college',
      school: 'school',
      library: 'library',
      post: 'post',
      bank: 'bank',
    },
  },
];

const ARROW = 'M3 9.5H15M11 5.5L15 9.5L11 13.5';

interface Icon {
  /**
   * The key in the index, by which the style's `icon-image` asks for the image. Of two equal names
   * the later one would win there.
   */
  name: string;
  svg: string;
  /** For images that grow with their text: what may stretch, and where the text goes, in points. */
  stretch?: { x: [number, number]; y: [number, number]; content: [number, number, number, number] };
}

/**
 * Built while the script loads, so a pictogram that can't be read stops it before a sheet is
 * written.
 */
const icons: Icon[] = [
  ...PLACES.flatMap(({ color, icons }) =>
    Object.entries(icons).map(([name, pictogram]) => ({ name, svg: badge(color, pictogram) })),
  ),
  { name: 'place', svg: '<circle cx="9.5" cy="9.5" r="4" fill="#667085" stroke="#fff" stroke-width="1.5"/>' },
  {
    // Points along the line that it is drawn on. The white edge keeps it visible on the dark map's streets.
    name: 'arrow',
    svg: `<g fill="none">
      <path d="${ARROW}" stroke="#fff" stroke-width="4.4"/>
      <path d="${ARROW}" stroke="#4b5563" stroke-width="1.8"/>
    </g>`,
  },
  {
    name: 'shield',
    svg: '<rect x="1" y="2" width="17" height="15" rx="3" fill="#3c6ea8" stroke="#fff"/>',
    stretch: { x: [5, 14], y: [6, 13], content: [4, 4, 15, 15] },
  },
];

/**
 * Lays a white pictogram on a coloured disc. The radius of 9 and half the stroke of 1 make 9.5,
 * which just reaches the edge of the cell.
 */
function badge(color: string, pictogram: string): string {
  const maki = dirname(createRequire(import.meta.url).resolve('@mapbox/maki/package.json'));
  const svg = readFileSync(join(maki, 'icons', `${pictogram}.svg`), 'utf8');
  // Keeps what is inside the root element. Looking for the bracket from the root tag on skips that
  // of an XML declaration before it.
  const shapes = svg.slice(svg.indexOf('>', svg.indexOf('<svg')) + 1, svg.lastIndexOf('</svg>'));
  // Maki draws on 15 units. Scaled to 11 and moved by 4 they end at 15, which leaves 4 free on
  // each side of the 19.
  return `<circle cx="9.5" cy="9.5" r="9" fill="${color}" stroke="#fff"/>
    <g fill="#fff" transform="translate(4 4) scale(${11 / 15})">${shapes}</g>`;
}

function draw(pixelRatio: number, name: string): void {
  const step = ICON_PT + GAP_PT;
  const rows = Math.ceil(icons.length / COLUMNS);
  // Cells fill row by row, 20 points apart: the icon at index 10 lands at x 40, y 20. The 41 icons
  // take 6 rows, a sheet of 160 by 120 points.
  const places = icons.map((icon, i) => ({
    ...icon,
    x: (i % COLUMNS) * step,
    y: Math.floor(i / COLUMNS) * step,
  }));
  const drawn = places.map(({ x, y, svg }) => `<g transform="translate(${x} ${y})">${svg}</g>`);
  const sheet = `<svg xmlns="http://www.w3.org/2000/svg" width="${COLUMNS * step}" height="${rows * step}">${drawn.join('')}</svg>`;
  const png = new Resvg(sheet, { fitTo: { mode: 'zoom', value: pixelRatio } }).render().asPng();

  // The index counts in pixels of its own sheet: at double size x 40 becomes 80, and the side of
  // 19 becomes 38.
  const pixels = (points: number[]) => points.map(point => point * pixelRatio);
  const index = places.map(({ name, x, y, stretch }) => {
    const [left, top, size] = pixels([x, y, ICON_PT]);
    const image = { x: left, y: top, width: size, height: size, pixelRatio };
    // Stays undefined for icons of fixed size, and spreading it then adds no keys. `stretchX` and
    // `stretchY` take lists of ranges, hence the extra brackets.
    const stretching = stretch && {
      stretchX: [pixels(stretch.x)],
      stretchY: [pixels(stretch.y)],
      content: pixels(stretch.content),
    };
    return [name, { ...image, ...stretching }];
  });

  const folder = join(import.meta.dirname, 'sprite');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${name}.png`), png);
  writeFileSync(join(folder, `${name}.json`), `${JSON.stringify(Object.fromEntries(index), null, 1)}\n`);
}

draw(1, 'sprite');
draw(2, 'sprite@2x');
