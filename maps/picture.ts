import { type LatLon, LocalFrame } from '../src/nav/geo/frame';

/** Tests draw their roads as text: capital letters and digits are places, a character is some metres wide. */
export interface PictureScale {
  /** Width and height of one character. */
  metres?: number;
  /** Where the picture's top left character lies. */
  origin?: LatLon;
}

export type Cell = readonly [row: number, column: number];

/** Gives the function that tells where a character of the picture lies. */
export function placeOn({
  metres = 10,
  origin = { lat: 50.45, lon: 30.52 },
}: PictureScale): (cell: Cell) => LatLon {
  const frame = new LocalFrame(origin);
  return ([row, column]) => frame.toCoordinate(column * metres, -row * metres);
}

export function dedent(picture: string): string[] {
  const rows = picture.split('\n');
  const indents = rows.filter(row => row.trim()).map(row => row.search(/\S/));
  const first = rows.findIndex(row => row.trim());
  return rows.slice(first).map(row => row.slice(Math.min(...indents)));
}

export function findJunctions(cells: string[]): Map<string, Cell> {
  const junctions = new Map<string, Cell>();
  cells.forEach((row, r) => {
    for (const { 0: letter, index: column } of row.matchAll(/[A-Z0-9]/g)) {
      if (junctions.has(letter)) throw new Error(`there are two junctions ${letter}`);
      junctions.set(letter, [r, column]);
    }
  });
  return junctions;
}
