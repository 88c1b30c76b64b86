import type { LatLon } from '../../nav/geo/frame';
import { haversineM } from '../../nav/geo/geodesy';
import type { Box } from '../../nav/search/stops';
import { grown, type RouteLine, type RoutePoint } from './routeLine';

/** Places farther from the route are none of it. */
export const ALONG_CORRIDOR_M = 500;
export const ALONG_PAGE = 10;
/** How much of the route one question to the index covers. */
const WINDOW_M = 5000;

/** As far as people walk from their car. */
export const PARKING_WALK_M = 600;
export const PARKING_FOR_DESTINATION = 10;
export const PARKING_FOR_STOP = 3;

interface KeyedPlace extends LatLon {
  key: string;
}

export interface AlongHit<Place> extends RoutePoint {
  place: Place;
}

/** One page of the places ahead of `fromM`, nearest along first. */
export function placesAlong<Place extends KeyedPlace>(
  line: RouteLine,
  fromM: number,
  places: (box: Box) => Place[],
  options: { skip?: number; count?: number; corridorM?: number } = {},
): { hits: AlongHit<Place>[]; more: boolean } {
  const { skip = 0, count = ALONG_PAGE, corridorM = ALONG_CORRIDOR_M } = options;
  const wanted = skip + count;
  const found = new Map<string, AlongHit<Place>>();
  let toM = fromM;
  let isSettled = false;
  do {
    const windowM = toM;
    toM = Math.min(line.lengthM, windowM + WINDOW_M);
    for (const place of places(line.box(windowM, toM, corridorM))) {
      if (found.has(place.key)) continue;
      const point = line.project(place, fromM, corridorM, { ahead: true });
      if (point) found.set(place.key, { place, ...point });
    }
    // Near the end of the window, places of the next one may still come in between.
    const settledM = toM - corridorM;
    isSettled = [...found.values()].filter(hit => hit.alongM < settledM).length > wanted;
  } while (!isSettled && toM < line.lengthM);
  const hits = [...found.values()].sort((a, b) => a.alongM - b.alongM).slice(skip, wanted);
  return { hits, more: found.size > wanted || toM < line.lengthM };
}

export interface ParkingHit<Place> {
  place: Place;
  /** The point that it serves. */
  forKey: string;
  walkM: number;
}

/** The nearest places to leave the car for each point, the destination first. Each place serves one of them. */
export function parkingNear<Place extends KeyedPlace>(
  points: readonly KeyedPlace[],
  places: (box: Box) => Place[],
  { walkM: longestWalkM = PARKING_WALK_M }: { walkM?: number } = {},
): ParkingHit<Place>[] {
  const listed = new Set<string>();
  return points.flatMap((point, i) => {
    const { lat, lon } = point;
    const hits = places(grown({ south: lat, north: lat, west: lon, east: lon }, longestWalkM))
      .filter(place => !listed.has(place.key))
      .map(place => ({ place, forKey: point.key, walkM: haversineM(place, point) }))
      .filter(({ walkM }) => walkM <= longestWalkM)
      .sort((a, b) => a.walkM - b.walkM)
      .slice(0, i === 0 ? PARKING_FOR_DESTINATION : PARKING_FOR_STOP);
    for (const { place } of hits) listed.add(place.key);
    return hits;
  });
}
