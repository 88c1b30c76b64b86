/**
 * Draws the car as the map shows it, seen from above: the sheet that the app adds to the map's images, with the badge
 * of speed cameras, and the two pictures for the lessons. After a change here or in MAP_CAR:
 *
 *     npx tsx scripts/drawCar.ts
 */
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { Resvg } from '@resvg/resvg-js';
import { MAP_CAR } from '../src/config/mapGlyphs';
import { ICON_BOX, ICON_SHAPES } from '../src/platform/symbolIcon/shapes';

const SCHEMES = ['light', 'dark'] as const;
const { canvas, size, near } = MAP_CAR;
/** Pixels per point of the images that are drawn at their own size. */
const DENSITY = 3;
const LESSON_DENSITY = 6;
const CAMERA_PT = 38;

interface Picture {
  name: string;
  /** Drawn in a canvas of this many points. */
  svg: string;
  width: number;
  height: number;
  /** Pixels drawn per point... */
  scale: number;
  /** ...and how many of them the map takes for one. */
  pixelRatio: number;
}

/** In glyph units round the middle of the car, its front up. */
function car(scheme: (typeof SCHEMES)[number]): string {
  const [body, glass, edge] = [MAP_CAR.body[scheme], MAP_CAR.glass[scheme], MAP_CAR.edge[scheme]];
  const outline =
    'M0-14C3.2-14 5.2-13.3 5.8-11C6.4-8.6 6.5-5 6.5 0V8C6.5 10.6 6.3 12.2 5.6 13C4.8 13.8 3 14 0 14' +
    'C-3 14-4.8 13.8-5.6 13C-6.3 12.2-6.5 10.6-6.5 8V0C-6.5-5-6.4-8.6-5.8-11C-5.2-13.3-3.2-14 0-14Z';
  const mirrored = (shape: string) => `${shape}<g transform="scale(-1 1)">${shape}</g>`;
  const shapes = (attributes: string) => `
    ${mirrored(`<path d="M5.4-5.2L7.6-4.4C8-4.2 7.9-3.4 7.4-3.4L5.4-3.6Z" ${attributes}/>`)}
    <path d="${outline}" ${attributes}/>`;
  return `<g transform="translate(${canvas.w / 2} ${canvas.h / 2}) scale(${size})" stroke-linejoin="round">
    ${shapes(`fill="${edge}" stroke="${edge}" stroke-width="2.1"`)}
    ${shapes(`fill="${MAP_CAR.ring}" stroke="${MAP_CAR.ring}" stroke-width="1.2"`)}
    ${shapes(`fill="${body}"`)}
    <path d="M-4.9-5.4C-3-7.2 3-7.2 4.9-5.4L4-1.6C2-2.4-2-2.4-4-1.6Z" fill="${glass}"/>
    <path d="M-4 8C-2 8.6 2 8.6 4 8L4.7 10.6C2.5 11.6-2.5 11.6-4.7 10.6Z" fill="${glass}"/>
    ${mirrored(`<path d="M5.5-3.9L4.7-.9V7.2L5.5 9.2Z" fill="${glass}"/>`)}
  </g>`;
}

/** Like the road sign that warns of them. */
function cameraBadge(): string {
  const middle = CAMERA_PT / 2;
  const pictogram = 25;
  const corner = middle - pictogram / 2;
  return `<circle cx="${middle}" cy="${middle}" r="18.5" fill="#000" fill-opacity="0.55"/>
    <circle cx="${middle}" cy="${middle}" r="15.6" fill="#fff" stroke="#d52b1e" stroke-width="3.6"/>
    <path transform="translate(${corner} ${corner}) scale(${pictogram / ICON_BOX})" fill="#1d1c1a"
      stroke="#1d1c1a" stroke-width="${0.035 * ICON_BOX}" d="${ICON_SHAPES.speed_camera}"/>`;
}

const inCanvas = { width: canvas.w, height: canvas.h };
const pictures: Picture[] = [
  ...near.toReversed().flatMap(scale =>
    SCHEMES.map(scheme => ({
      ...inCanvas,
      name: `${MAP_CAR.image[scheme]}-x${scale}`,
      svg: car(scheme),
      scale,
      pixelRatio: 1,
    })),
  ),
  ...SCHEMES.map(scheme => ({
    ...inCanvas,
    name: MAP_CAR.image[scheme],
    svg: car(scheme),
    scale: DENSITY,
    pixelRatio: DENSITY,
  })),
  {
    name: 'map-camera',
    svg: cameraBadge(),
    width: CAMERA_PT,
    height: CAMERA_PT,
    scale: DENSITY,
    pixelRatio: DENSITY,
  },
];

/** The largest two fill the sheet's width; the others stand in a row under them. */
function placed(): (Picture & { x: number; y: number })[] {
  const [first] = pictures;
  const sheetWidth = SCHEMES.length * first.width * first.scale;
  let x = 0;
  let y = 0;
  return pictures.map(picture => {
    if (x === sheetWidth) {
      x = 0;
      y += first.height * first.scale;
    }
    const place = { ...picture, x, y };
    x += picture.width * picture.scale;
    return place;
  });
}

const places = placed();
const images = Object.fromEntries(
  places.map(({ name, x, y, width, height, scale, pixelRatio }) => [
    name,
    { x, y, width: width * scale, height: height * scale, pixelRatio },
  ]),
);
const all = Object.values(images);
const sheet = render(
  places
    .map(({ svg, x, y, scale }) => `<g transform="translate(${x} ${y}) scale(${scale})">${svg}</g>`)
    .join(''),
  Math.max(...all.map(({ x, width }) => x + width)),
  Math.max(...all.map(({ y, height }) => y + height)),
);
const version = createHash('md5').update(sheet).update(JSON.stringify(images)).digest('hex').slice(0, 8);

writeFileSync('assets/map/car-sheet.png', sheet);
writeFileSync(
  'src/config/carSheet.ts',
  `// biome-ignore-all format: written by scripts/drawCar.ts
/** Another one for every other sheet, so that installed apps take the new one. */
export const CAR_SHEET_VERSION = '${version}';

/** Where each image lies in the sheet, as the map reads it. */
export const CAR_SHEET_IMAGES = ${JSON.stringify(images, null, 2)};
`,
);
for (const scheme of SCHEMES) {
  const picture = `<g transform="scale(${LESSON_DENSITY})">${car(scheme)}</g>`;
  writeFileSync(
    `assets/map/${MAP_CAR.image[scheme]}.png`,
    render(picture, canvas.w * LESSON_DENSITY, canvas.h * LESSON_DENSITY),
  );
}

function render(svg: string, width: number, height: number): Buffer {
  return new Resvg(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${svg}</svg>`)
    .render()
    .asPng();
}
