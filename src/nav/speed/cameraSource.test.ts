/*
 * Tests the camera warnings from file to note. The drives build a small drawn road, feed
 * `CameraSource` a dot every half second and compare the notes it writes. Two other tests call
 * `CameraAlert` directly with hand-made sightings, where exact times and distances matter. The
 * last two check the spatial index against a plain scan and the parser against sample rows.
 */
import { expect, it } from 'vitest';
import { drawnGraph } from '../../../maps/graph/drawn';
import { LocalFrame } from '../geo/frame';
import { destinationAtBearing, haversineM } from '../geo/geodesy';
import { memorySource } from '../mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../mapmatch/graph/roadGraph';
import { Rng } from '../mapmatch/particles/rng';
import { CameraAlert } from './cameraAlert';
import { CameraSource } from './cameraSource';
import { CameraIndex } from './cameras/cameraIndex';
import { parseCameras } from './cameras/camerasFile';
import type { DotOnRoads } from './roadCandidates';
import type { SpeedCamera } from './speedAhead';

const EAST = Math.PI / 2;

const ROAD = drawnGraph(
  `
  A-----------------------------B---------C
                                |
                                D
  `,
  { metres: 50, roads: { ABC: 'primary urban', BD: 'secondary 40' } },
);

/** Cameras beside the road, by metres east of A, with the heading that each watches. */
function drivePast(cameras: [atM: number, bearingDeg: number, limitKph: number][]) {
  // Each camera stands 8 m south of the road, within the 30 m in which a camera is matched to one.
  // Flags 3 include the listed bit, so the notes carry no "(OSM only)".
  const rows = cameras.map(([atM, bearingDeg, limitKph]) => {
    const { lat, lon } = destinationAtBearing(destinationAtBearing(ROAD.at.A, EAST, atM), Math.PI, 8);
    return [lat, lon, bearingDeg, limitKph, 3];
  });
  const index = new CameraIndex(parseCameras(JSON.stringify({ format: 1, cameras: rows })));
  const frame = new LocalFrame(ROAD.at.A);
  const roads = {
    key: 'town',
    graph: new TiledRoadGraph(memorySource(ROAD.bytes), frame),
    frame,
    close() {},
  };
  const notes: string[] = [];
  const source = new CameraSource({
    reader: { near: () => roads },
    cameras: () => ({ key: 'release', index }),
    note: text => notes.push(text),
  });
  let atM = 0;
  let nowMs = 1e12;
  // Position and clock live outside `on`, so chained calls continue the same drive.
  return {
    notes,
    /** At 20 m/s, or standing for as many seconds. */
    on(seconds: number, change: Partial<DotOnRoads> = {}) {
      const { speedMps = 20 } = change;
      for (let tick = 0; tick < 2 * seconds; tick++) {
        nowMs += 500;
        atM += speedMps / 2;
        const at = destinationAtBearing(ROAD.at.A, EAST, atM);
        const dot = { ...at, headingRad: EAST, speedMps, accuracyM: 5, source: 'gnss', trust: 'TRUSTED' };
        source.at({ ...dot, ...change } as DotOnRoads, nowMs);
      }
      return this;
    },
  };
}

it('warns of a camera half a minute ahead and lets go once it is passed', () => {
  // At 20 m/s the warning distance is 600 m. A camera must stay nearest for 1 s, or 20 m of
  // driving, so the note comes a little under 600 m. Camera #1 has no limit of its own and takes
  // 50 from the urban road; #2 watches both directions.
  const { notes } = drivePast([
    [900, 270, 0], // watches those who come towards us
    [1000, 90, 0],
    [1700, -1, 80],
  ]).on(100);
  expect(notes).toEqual([
    expect.stringMatching(/^camera ahead #1 in 5[789]\d m, limit 50$/),
    'camera passed #1',
    expect.stringMatching(/^camera ahead #2 in 5[789]\d m, limit 80$/),
    'camera passed #2',
  ]);
});

it('keeps a camera while the car waits or its road is unknown, but not for ever', () => {
  const blind = { source: 'dr' } as const;
  const waiting = drivePast([[1000, 90, 60]])
    .on(30)
    .on(50, { speedMps: 0 });
  expect(waiting.notes).toHaveLength(1);
  expect(waiting.on(30).notes[1]).toBe('camera passed #0');

  // The car stops seeing its road 400 m before the camera. The distance then shrinks by 1 m a
  // tick, and the warning ends once more than 60 s have gone by blind, near 278 m. An ending while
  // blind counts as out of sight, not passed.
  const lost = drivePast([[1000, 90, 60]])
    .on(30)
    .on(59, { ...blind, speedMps: 2 });
  expect(lost.notes).toHaveLength(1);
  expect(lost.on(3, { ...blind, speedMps: 2 }).notes[1]).toMatch(/^camera out of sight #0 at 2[789]\d m$/);
});

const POINT = { lat: 50.45, lon: 30.52 };
const camera = (id: number): SpeedCamera => ({ id, ...POINT, listed: true });

it('takes up a lost camera where it left off, and changes to another only when that is nearer', () => {
  // Car and cameras share one point, so the straight-line check for a detour can't end a warning
  // here.
  const alert = new CameraAlert();
  const see = (nowS: number, ...seen: [id: number, distanceM: number, share?: number][]) => {
    const sightings = seen.map(([id, distanceM, share = 1]) => ({ camera: camera(id), distanceM, share }));
    const shown = alert.update(sightings, 20, nowS * 1000, true, POINT);
    return shown && [shown.id, shown.fromM];
  };
  // A share of 0.35 is under the least share of 0.4, so waiting doesn't help.
  expect([see(100, [1, 550, 0.35]), see(102, [1, 550, 0.35])]).toEqual([null, null]);
  expect([see(103, [1, 500]), see(104, [1, 490])]).toEqual([null, [1, 490]]);
  // 441 m is not nearer than 490 m by more than 50 m, so camera 2 never becomes a candidate.
  expect([see(105, [2, 441], [1, 490]), see(107, [2, 441], [1, 490])]).toEqual([
    [1, 490],
    [1, 490],
  ]);
  // At a red light nothing times out.
  expect(alert.update([], 0, 900_000, true, POINT)?.id).toBe(1);
  // Standing renewed the last sighting at 900 s: 901 is within the 3 s allowed, 904 is not.
  expect([see(901), see(904)]).toEqual([[1, 490], null]);
  // Lost 26 s earlier, so it returns without the 1 s wait and keeps its first distance of 490.
  expect(see(930, [1, 300])).toEqual([1, 490]);
  expect([see(931, [2, 200], [1, 300]), see(932, [2, 200], [1, 300])]).toEqual([
    [1, 490],
    [2, 200],
  ]);
  // A clock set back must not keep a camera that is gone.
  expect(see(50)).toBeNull();
});

it('lets go of a passed camera also when nobody knows how fast the car is', () => {
  const alert = new CameraAlert();
  const see = (nowS: number, speedMps: number | undefined, ...distancesM: number[]) => {
    const sightings = distancesM.map(distanceM => ({ camera: camera(1), distanceM, share: 1 }));
    return alert.update(sightings, speedMps, nowS * 1000, true, POINT);
  };
  see(1, 20, 60);
  expect(see(3, 20, 20)).toMatchObject({ id: 1 });
  expect(see(4, undefined, 10)).toMatchObject({ id: 1 });
  // Without a speed the distance stays at 10 m. That is within the 60 m that count as passed, so
  // the warning ends after 1 s instead of waiting out the 3 s.
  expect(see(5, undefined)).toBeNull();
});

it('finds the cameras that measuring each of them finds', () => {
  const random = new Rng(3);
  const cameras = Array.from({ length: 400 }, (_, id) => ({
    ...camera(id),
    lat: 50 + 0.2 * random.uniform(),
    lon: 30 + 0.2 * random.uniform(),
  }));
  const index = new CameraIndex(cameras);
  for (let k = 0; k < 50; k++) {
    const at = { lat: 50 + 0.2 * random.uniform(), lon: 30 + 0.2 * random.uniform() };
    const ids = index.near(at, 1100).map(({ id }) => id);
    const plainly = cameras.filter(each => haversineM(at, each) <= 1100).map(({ id }) => id);
    // The index answers cell by cell, while the plain scan keeps id order, hence the sort.
    expect(ids.sort((a, b) => a - b)).toEqual(plainly);
  }
});

it('reads the cameras file, and nothing from a format to come', () => {
  const rows = [
    [50.45, 30.52, -1, 0, 1],
    [50.45, 30.52, 90, 60, 3],
  ];
  const read = (format: number) => parseCameras(JSON.stringify({ format, cameras: rows }));
  // Ids are row numbers. A heading of −1 and a limit of 0 leave their fields out.
  expect(read(1)).toEqual([
    { id: 0, ...POINT, listed: false },
    { id: 1, ...POINT, bearingRad: EAST, limitKph: 60, listed: true },
  ]);
  expect(read(2)).toEqual([]);
});
