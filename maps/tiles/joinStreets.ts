import type { Position } from 'geojson';
import { rad } from '../../src/nav/geo/angle';
import type { TileFeature } from './feature';

/**
 * Joins the named lines of streets end to end. Map data cuts a street wherever a lane or the surface changes, and
 * a name finds no room on the pieces.
 */
export function joinStreets(features: TileFeature[]): TileFeature[] {
  const streets = new Map<string, Street>();
  const joined: TileFeature[] = [];
  for (const feature of features) {
    const { layer, properties, minZoom, geometry } = feature;
    if (layer !== 'transportation_name' || geometry.type !== 'LineString') {
      joined.push(feature);
      continue;
    }
    const key = JSON.stringify([properties, minZoom]);
    const street = streets.get(key) ?? { feature, lines: [] };
    streets.set(key, street);
    street.lines.push(geometry.coordinates);
  }
  for (const { feature, lines } of streets.values()) {
    for (const coordinates of joinLines(lines)) {
      joined.push({ ...feature, geometry: { type: 'LineString', coordinates } });
    }
  }
  return joined;
}

interface Street {
  feature: TileFeature;
  lines: Position[][];
}

/** Where several lines meet, each goes on in the straightest one. */
function joinLines(lines: Position[][]): Position[][] {
  const ends = new Map<string, Position[][]>();
  for (const line of lines) {
    for (const end of [line[0], line[line.length - 1]])
      ends.set(`${end}`, [...(ends.get(`${end}`) ?? []), line]);
  }
  const left = new Set(lines);
  const joined: Position[][] = [];
  for (const first of left) {
    left.delete(first);
    let street = first;
    // Once from either end.
    for (const _ of [0, 1]) {
      for (let next = nextOf(street); next; next = nextOf(street)) street = [...street, ...next];
      street = street.toReversed();
    }
    joined.push(street);
  }
  return joined;

  /** Takes the line that goes on at the end of another, without the point that they share. */
  function nextOf(street: Position[]): Position[] | null {
    const end = street[street.length - 1];
    const [best] = (ends.get(`${end}`) ?? [])
      .filter(line => left.has(line))
      .map(line => ({ line, onward: `${line[0]}` === `${end}` ? line : line.toReversed() }))
      .map(({ line, onward }) => ({ line, onward, turn: turnAt(street[street.length - 2], end, onward[1]) }))
      .sort((a, b) => a.turn - b.turn);
    if (!best || best.turn > SHARPEST_TURN) return null;
    left.delete(best.line);
    return best.onward.slice(1);
  }
}

/** No name is drawn round a sharper corner. */
const SHARPEST_TURN = Math.PI / 3;

/** The change of direction in radians, from 0 for straight on. */
function turnAt(before: Position, at: Position, after: Position): number {
  const upright = 1 / Math.cos(rad(at[1]));
  const heading = (from: Position, to: Position) => Math.atan2((to[1] - from[1]) * upright, to[0] - from[0]);
  const turn = Math.abs(heading(at, after) - heading(before, at));
  return Math.min(turn, 2 * Math.PI - turn);
}
