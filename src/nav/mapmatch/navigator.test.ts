import { describe, expect, it, vi } from 'vitest';
import { type DrawnGraph, drawnGraph } from '../../../maps/graph/drawn';
import { type LatLon, LocalFrame } from '../geo/frame';
import { destinationAtBearing, haversineM } from '../geo/geodesy';
import { memorySource } from './graph/byteSource';
import { TiledRoadGraph } from './graph/roadGraph';
import { Navigator } from './navigator';
import type { NavConfig } from './navigator/navConfig';
import type { FixOutcome } from './navigator/navRecords';
import {
  type Drive,
  type DriveOptions,
  type Interference,
  routeThrough,
  simulateDrive,
  truePoseAt,
} from './sim/drive';

const TOWN = drawnGraph(
  `
  A-------B----C--------D
  |       |    |        |
  |       |    |        |
  E-------F----G--------H
  |       |    |        |
  |       |    |        |
  |       |    |        |
  I-------J----K--------L
  `,
  { metres: 30 },
);
const WAY = 'IEFBCGKLHD'; // 2.2 km, four minutes

const BENT_STREET = drawnGraph(
  `
  A--------+
            \\
             \\
              +--------B
  `,
  { metres: 75 },
);

const OPEN_ROAD = drawnGraph(
  `
  A---------------+
                   \\
                    B
                     \\
                      +------------C
                                   |
                                   |
                                   D
  `,
  { metres: 320, roads: { ABCD: 'motorway' } },
);
const ON_OPEN_ROAD = { fromS: 100, toS: 360 };
const AIRPORT: LatLon = { lat: 45.05, lon: 33.97 };

const roadsOf = (drawn: DrawnGraph) =>
  new TiledRoadGraph(memorySource(drawn.bytes), new LocalFrame(Object.values(drawn.at)[0]));

function drive(way: string, options: DriveOptions = {}, drawn = TOWN): Drive {
  const roads = roadsOf(drawn);
  return simulateDrive(roads, routeThrough(roads, [...way].map(drawn.node)), { seed: 5, ...options });
}

interface Moment {
  atS: number;
  errorM: number;
  /** What the dot claims. */
  accuracyM: number;
  mode: string;
  trust: string;
}

/** Feeds a drive to the navigator and looks at the dot every second. */
function follow(nav: Navigator, { inputs, truth }: Drive, untilS = Number.POSITIVE_INFINITY) {
  const moments: Moment[] = [];
  const outcomes: (FixOutcome & { atS: number })[] = [];
  let nextS = 1;
  for (const input of inputs) {
    const atS = (input.tUs - truth.startUs) / 1e6;
    if (atS > untilS) break;
    if ('imu' in input) nav.onImu(input.imu);
    else if ('obd' in input) nav.onObdSpeed(input.obd);
    else if ('fix' in input) outcomes.push({ atS, ...nav.onGnss(input.fix) });
    if (atS < nextS) continue;
    nextS += 1;
    const dot = nav.estimate();
    const errorM = dot ? haversineM(dot, truePoseAt(truth, input.tUs)) : Number.POSITIVE_INFINITY;
    const accuracyM = dot?.accuracyM ?? Number.POSITIVE_INFINITY;
    moments.push({ atS, errorM, accuracyM, mode: nav.mode, trust: nav.trustAt(input.tUs) });
  }
  const worstM = (fromS: number, toS = Number.POSITIVE_INFINITY) =>
    Math.max(...moments.filter(m => m.atS >= fromS && m.atS < toS).map(m => m.errorM));
  return { moments, outcomes, worstM, trustAt: (atS: number) => moments.find(m => m.atS >= atS)?.trust };
}

function withRoads(drawn = TOWN, config: Partial<NavConfig> = {}): Navigator {
  const nav = new Navigator(config);
  nav.setRoadGraph(roadsOf(drawn));
  return nav;
}

const jammed = (fromS: number, toS = 1e4) => ({ interference: [{ kind: 'jammed' as const, fromS, toS }] });

describe('the dot', () => {
  it('stays on the car through three minutes of jamming, on the roads closer than without them', () => {
    const trip = drive(WAY, { satellites: jammed(40) });
    expect(follow(new Navigator(), trip).worstM(40)).toBeLessThan(40);
    expect(follow(withRoads(), trip).worstM(40)).toBeLessThan(12);
    const twin = withRoads(TOWN, { mapMatchTwin: { prior: true, odometry: true } });
    expect(follow(twin, trip).worstM(40)).toBeLessThan(20);
  });

  it('needs no more than a moment of satellites that tell the course without its accuracy, as browsers do', () => {
    const trip = drive(WAY, { satellites: jammed(14) });
    for (const input of trip.inputs) if ('fix' in input) delete input.fix.courseAccRad;
    const nav = withRoads();
    const { worstM } = follow(nav, trip);
    expect(nav.initialization?.method).toBe('course');
    expect(worstM(14)).toBeLessThan(25);
  });

  it('is right from the first metre in a jammed town when the parked pose is known', () => {
    const trip = drive(WAY, { satellites: jammed(0, 150) });
    const nav = withRoads();
    const { lat, lon, headingRad } = truePoseAt(trip.truth, trip.truth.startUs);
    expect(nav.startFromPose({ lat, lon, headingRad, posSigmaM: 5, headingSigmaRad: 0.05 })).toBe(true);
    const { worstM, outcomes } = follow(nav, trip);
    expect(worstM(0)).toBeLessThan(15);
    expect(outcomes[0]).toMatchObject({ status: 'accepted', pose: 'confirmed' });
  });

  it.each([
    ['the turns of the drive', 'IEFBCGKLHDCGFE', TOWN],
    ['the bend of its street, not before it', 'AB', BENT_STREET],
  ])('finds the car on the roads from one Wi-Fi fix and %s', (_, way, drawn) => {
    const trip = drive(way, { satellites: jammed(0) }, drawn);
    const nav = withRoads(drawn);
    nav.onGnss({ tUs: trip.truth.startUs, ...destinationAtBearing(drawn.at[way[0]], 0.7, 60), hAccM: 100 });
    const { moments, worstM } = follow(nav, trip);
    expect(nav.initialization?.method).toBe('map');
    const foundS = moments.find(m => m.mode === 'dr')!.atS;
    expect(foundS).toBeLessThan(200);
    expect(worstM(foundS)).toBeLessThan(20);
  });

  it.each<[string, number]>([
    ['after a good start', 40],
    ['from the first fix on', 0],
  ])('does not follow satellites abroad %s, and takes them back at home', (_, fromS) => {
    const lima: LatLon = { lat: -12.02, lon: -77.11 };
    const trip = drive(WAY, {
      satellites: { interference: [{ kind: 'spoofed', fromS, toS: 120, to: lima }] },
    });
    const { worstM, trustAt, outcomes } = follow(withRoads(), trip);
    if (fromS > 0) expect(worstM(20)).toBeLessThan(15);
    expect(worstM(130)).toBeLessThan(15);
    expect(trustAt(100)).toBe('UNTRUSTED');
    expect(trustAt(130)).toBe('TRUSTED');
    expect(outcomes.find(o => o.atS === 100)).toMatchObject({
      status: 'untrusted',
      integrity: 'outside',
    });
  });

  it('does not let itself be dragged off its road', () => {
    const drag = { kind: 'dragged' as const, fromS: 40, toS: 140, headingRad: 1, speedMps: 8 };
    const { worstM, trustAt } = follow(withRoads(), drive(WAY, { satellites: { interference: [drag] } }));
    expect(worstM(20, 60)).toBeLessThan(70); // until the fixes have given themselves away
    expect(worstM(60)).toBeLessThan(20);
    expect(trustAt(100)).toBe('UNTRUSTED');
    expect(trustAt(170)).toBe('TRUSTED');
  });

  it.each<[string, Interference]>([
    ['circle a far airport as fast', { kind: 'spoofed', to: AIRPORT, circlingMps: 30, ...ON_OPEN_ROAD }],
    ['drive beside it', { kind: 'reflected', headingRad: 1, awayM: 1000, ...ON_OPEN_ROAD }],
    ['drive ten seconds behind it', { kind: 'replayed', lateS: 10, ...ON_OPEN_ROAD }],
  ])(
    'stays with a car that drives on and on while the fixes %s, and trusts true ones at once',
    (_, attack) => {
      const legs = [{ toM: 12_000, thenStandS: 0 }];
      const trip = drive('ABCD', { legs, satellites: { interference: [attack] } }, OPEN_ROAD);
      const { moments, trustAt } = follow(new Navigator(), trip);
      const { fromS, toS } = ON_OPEN_ROAD;
      expect(moments.filter(m => m.atS > fromS && m.atS < toS && m.trust === 'TRUSTED')).toEqual([]);
      expect(trustAt(toS + 6)).toBe('TRUSTED');
    },
  );

  it.each([
    ['drags it on and on', 2, undefined, 90, withRoads(), 30, 5],
    ['stops 200 m off and stays there', 4, 200, 90, withRoads(), 30, 5],
    ['stays 200 m off where there is no map', 4, 200, 90, new Navigator(), 200, 5],
    ['begins in the first minute', 4, undefined, 50, new Navigator(), 200, 5],
    ['begins in the first half minute', 3, undefined, 25, withRoads(), 40, 12],
    ['has luck with a silent phone', 2.5, undefined, 90, withRoads(), 40, 5, [{ fromS: 100.1, forS: 1 }]],
  ])(
    'sees through a spoofer who leaves slowly and %s, and trusts true fixes at once',
    (_, speedMps, untilM, fromS, nav, driftM, fooledS, pauses = []) => {
      const drag = { kind: 'dragged' as const, fromS, toS: 500, headingRad: 1, speedMps, untilM };
      const trip = drive('IEFBCGKLHDCGFEIJKLHGFBA', {
        satellites: { interference: [drag] },
        phone: { pauses },
      });
      const { moments, worstM } = follow(nav, trip);
      const fooled = moments.filter(m => m.trust === 'TRUSTED' && m.errorM > 50);
      expect(fooled.length).toBeLessThanOrEqual(fooledS);
      expect(worstM(120)).toBeLessThan(driftM);
      expect(moments.find(m => m.atS > 500 && m.trust === 'TRUSTED')!.atS).toBeLessThan(510);
    },
  );

  it('finds the car after fixes that were led aside before it had a heading, and trusts true ones at once', () => {
    const drag = { kind: 'dragged' as const, fromS: 10, toS: 310, headingRad: 2, speedMps: 3 };
    const trip = drive('IEFBCGKLHDCGFEIJKL', { satellites: { interference: [drag] } });
    const { worstM, trustAt } = follow(withRoads(), trip);
    expect(worstM(120)).toBeLessThan(30);
    expect(trustAt(320)).toBe('TRUSTED');
  });

  it('believes true fixes whichever way the phone slides round in its mount', () => {
    const slides = [
      { fromS: 100, turnRad: 0.45, withinS: 3 },
      { fromS: 170, turnRad: -0.2, withinS: 5 },
    ];
    const { outcomes, worstM } = follow(new Navigator(), drive(WAY, { phone: { slides } }));
    expect(outcomes.filter(o => o.status === 'untrusted')).toEqual([]);
    expect(worstM(20)).toBeLessThan(40);
  });

  it.each(['D', 'E'])('takes the branch that the car takes in a tunnel: %s', branch => {
    const fork = drawnGraph(
      `
                                        +-----------D
                                       /
      A---------------------B---------C-------------E
      `,
      { metres: 25, roads: { ABC: 'primary', CD: 'primary tunnel', CE: 'primary tunnel' } },
    );
    const nav = withRoads(fork);
    const { worstM } = follow(nav, drive(`ABC${branch}`, { satellites: jammed(35) }, fork));
    expect(worstM(35)).toBeLessThan(20);
    expect(nav.estimate()?.mapMatch?.clusters[0].edge).toBe(fork.edge(`C${branch}`));
  });

  it('keeps to the road while the driver takes the phone and puts it back another way', () => {
    const trip = drive(WAY, { satellites: jammed(40), phone: { pickedUpS: [60, 110] } });
    const nav = withRoads();
    expect(follow(nav, trip).worstM(40)).toBeLessThan(15);
    expect(nav.stats.imuInvalidS).toBeGreaterThan(8);
  });

  it('finds the car again when it took a bend while the driver held the phone', () => {
    const bends = drawnGraph(
      `
      A----------------------B
                             |
                             |
                             |
                             |
                             |
                             |
                             |
                             |
                             |
      D----------------------C
      `,
      { metres: 40 },
    );
    const trip = drive('ABCD', { seed: 2, satellites: jammed(40), phone: { pickedUpS: [97] } }, bends);
    const { worstM } = follow(withRoads(bends), trip);
    expect(worstM(100, 120)).toBeGreaterThan(25); // nothing told of the bend
    expect(worstM(180)).toBeLessThan(15);
  });

  it('knows that it lost the car in a turn with the phone in a hand, and finds it by the next turns', () => {
    const trip = drive('IEFBCGKLHDCGFE', { seed: 1, satellites: jammed(40), phone: { pickedUpS: [79] } });
    const { moments, worstM } = follow(withRoads(), trip);
    expect(worstM(80, 150)).toBeGreaterThan(50);
    expect(moments.filter(m => m.errorM > 3 * m.accuracyM)).toEqual([]);
    expect(worstM(160)).toBeLessThan(30);
  });

  it('stays with the parked car while the driver walks away, and drives on from there', () => {
    const nav = withRoads();
    const trip = drive('IEF');
    follow(nav, trip);
    nav.setEngine('engine-off');
    const end = truePoseAt(trip.truth, Number.POSITIVE_INFINITY);
    const lastUs = trip.inputs.at(-1)!.tUs;
    for (let s = 1; s <= 120; s++) {
      const tUs = lastUs + s * 1e6;
      nav.onImu({ tUs, gyro: [1, 0.5, 2], gravity: [0, -9.81, 0], userAccel: [1, 2, 1] });
      const walker = destinationAtBearing(end, 2, 1.4 * s);
      expect(nav.onGnss({ tUs, ...walker, hAccM: 6, speedMps: 1.4 }).status).toBe('parked');
    }
    expect(haversineM(nav.estimate()!, end)).toBeLessThan(10);

    // The next day, with satellites jammed.
    const next = withRoads();
    next.setEngine('engine-running');
    expect(next.startFromPose(nav.parkedPose!)).toBe(true);
    const { worstM } = follow(next, drive('FGCDH', { satellites: jammed(0) }));
    expect(worstM(0)).toBeLessThan(20);
  });

  it.each([
    ['stand', 'obd', 0, 75],
    ['stand', 'none', 0, 75],
    ['circle', 'obd', 10, 250],
    ['circle', 'none', 10, 250],
  ] as const)(
    'finds out of spoofing that began before the app was opened, where false fixes %s, with speed from: %s',
    (_, speed, circlingMps, byS) => {
      const far = { kind: 'spoofed' as const, to: AIRPORT, circlingMps, fromS: 0, toS: 60 };
      const trip = drive('IEFBCGKLHDCGFEIJKLHGFBA', { car: { speed }, satellites: { interference: [far] } });
      const { moments } = follow(new Navigator(), trip, byS + 30);
      const { atS } = moments.find(m => m.trust === 'TRUSTED' && m.errorM < 50)!;
      expect(atS).toBeLessThan(byS);
      expect(moments.filter(m => m.atS > atS && m.errorM > 50)).toEqual([]);
    },
  );

  it.each([
    [25, 'a far airport', AIRPORT, 30],
    [36, 'a far airport', AIRPORT, 30],
    [60, 'a far airport', AIRPORT, 30],
    [36, 'the next town after a jam', destinationAtBearing(TOWN.at.I, 1, 5000), 150],
  ])(
    'stays with a car that has not driven yet while fixes circle at %i m/s round %s',
    (circlingMps, _, to, fromS) => {
      const interference: Interference[] = [
        { kind: 'jammed', fromS: 30, toS: fromS },
        { kind: 'spoofed', to, circlingMps, fromS, toS: 240 },
      ];
      const legs = [
        { toM: 0, thenStandS: 260 },
        { toM: 50, thenStandS: 0 },
      ];
      const { worstM, trustAt } = follow(
        new Navigator(),
        drive('IE', { legs, satellites: { interference } }),
      );
      expect(worstM(5)).toBeLessThan(20);
      expect([trustAt(235), trustAt(250)]).toEqual(['UNTRUSTED', 'TRUSTED']);
    },
  );

  it('does not follow satellites to a far airport in a car that tells nothing', () => {
    const far = { kind: 'spoofed' as const, to: AIRPORT, fromS: 150, toS: 200 };
    const trip = drive(WAY, { car: { speed: 'none' }, satellites: { interference: [far] } });
    const { moments, trustAt } = follow(new Navigator(), trip);
    expect(moments.filter(m => m.trust === 'TRUSTED' && m.errorM > 50)).toEqual([]);
    expect(trustAt(206)).toBe('TRUSTED');
  });

  it('leaves a far airport soon after a few seconds of spoofing on the way, in a car that tells nothing', () => {
    const far = { kind: 'spoofed' as const, to: AIRPORT, circlingMps: 10, fromS: 60, toS: 64 };
    const trip = drive(WAY, { car: { speed: 'none' }, satellites: { interference: [far] } });
    const onTheWay = trip.inputs.filter(({ tUs }) => tUs >= trip.truth.startUs + 60e6);
    const { moments } = follow(new Navigator(), { ...trip, inputs: onTheWay });
    expect(moments.find(m => m.trust === 'TRUSTED' && m.errorM < 50)!.atS).toBeLessThan(64 + 35);
  });

  it.each(['obd', 'none'] as const)(
    'takes the word of the driver who opened the app in the midst of spoofing, with speed from: %s',
    speed => {
      const circle = { kind: 'spoofed' as const, to: AIRPORT, circlingMps: 10, fromS: 0, toS: 150 };
      const trip = drive(WAY, { car: { speed }, satellites: { interference: [circle] } });
      const nav = new Navigator();
      const tUs = trip.truth.startUs + 60e6;
      follow(nav, trip, 60);
      nav.setPosition({ ...truePoseAt(trip.truth, tUs), posSigmaM: 10, headingSigmaRad: 0.26 });
      const rest = { ...trip, inputs: trip.inputs.filter(input => input.tUs > tUs) };
      const { moments, worstM } = follow(nav, rest);
      expect(moments.filter(m => m.atS > 62 && m.atS < 150 && m.trust === 'TRUSTED')).toEqual([]);
      expect(moments.find(m => m.atS > 150 && m.trust === 'TRUSTED')!.atS).toBeLessThan(157);
      expect(worstM(160)).toBeLessThan(15);
    },
  );

  it('comes back to true fixes after a false one was trusted', () => {
    const trip = drive(WAY, { satellites: jammed(40, 130) });
    const nav = new Navigator();
    follow(nav, trip, 120);
    const tUs = trip.truth.startUs + 120e6;
    const lie = destinationAtBearing(truePoseAt(trip.truth, tUs), 1, 140);
    expect(nav.onGnss({ tUs, ...lie, hAccM: 6, speedMps: 10 }).integrity).toBe('ok');
    const rest = { ...trip, inputs: trip.inputs.filter(input => input.tUs > tUs) };
    const { outcomes, worstM, trustAt } = follow(nav, rest);
    expect(outcomes.slice(0, 5).map(o => o.status)).toEqual(Array(5).fill('accepted'));
    expect(worstM(135)).toBeLessThan(15);
    expect(trustAt(140)).toBe('TRUSTED');
  });

  it('goes on without roads when the map is damaged, says so once, and takes the next map', () => {
    const onMatcherError = vi.fn();
    const nav = new Navigator({}, onMatcherError);
    const roads = roadsOf(TOWN);
    const readEdge = roads.edge.bind(roads);
    const bad = TOWN.edge('CG');
    vi.spyOn(roads, 'edge').mockImplementation(id => {
      if (id === bad) throw new RangeError(`no edge ${id}`);
      return readEdge(id);
    });
    nav.setRoadGraph(roads);
    const trip = drive(WAY, { satellites: jammed(40) });
    const { worstM } = follow(nav, trip, 180);
    expect(onMatcherError).toHaveBeenCalledExactlyOnceWith(new RangeError(`no edge ${bad}`));
    expect(worstM(40)).toBeLessThan(40);
    expect(nav.estimate()).not.toHaveProperty('mapMatch');
    nav.setRoadGraph(roadsOf(TOWN));
    expect(nav.estimate()?.mapMatch?.clusters.length).toBeGreaterThan(0);
  });
});

it('gives the same track to the last bit when a drive is replayed', () => {
  const trip = drive('IEFBC', { satellites: jammed(40) });
  const [first, second] = [withRoads(), withRoads()].map(nav => {
    const { moments } = follow(nav, trip);
    return { moments, particles: nav.mapMatchParticles(500), params: nav.params };
  });
  expect(second).toEqual(first);
  expect(first.particles).toHaveLength(500);
});
