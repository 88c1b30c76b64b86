/*
 * Checks the particle filter on small towns drawn as text, with motions simulated on their roads.
 * A drive is first laid through named junctions, then turned into odometry chunks, and these are
 * fed to a filter that was started at the motion's first pose; the distance between its best
 * cluster and the true end is the usual measure. Later groups look at choices at junctions, at
 * repeatability, moved frames and bad starts, and at single fixes. A filter has to be started
 * before it gets chunks or fixes, and the chunks must count from the same totals as that start.
 */
import { describe, expect, it, vi } from 'vitest';
import { type DrawnGraph, type DrawnOptions, drawnGraph } from '../../../maps/graph/drawn';
import { rad, wrap } from '../geo/angle';
import { LocalFrame } from '../geo/frame';
import { memorySource } from './graph/byteSource';
import { TiledRoadGraph } from './graph/roadGraph';
import { type OdometryChunk, OdometryChunker } from './odometry';
import { ParticleFilter } from './particleFilter';
import type { FilterPrior } from './particles/cloudStarts';
import type { MapMatchConfig } from './particles/mapMatchConfig';
import { move, RATE_HZ, type TrueMotion } from './sim/motion';
import { drivenPath } from './sim/path';
import { routeThrough } from './sim/route';

/**
 * With a scale error of 1 %, a chunk of 2 m in 0.1 s gets a variance of 0.02² + 0.01² = 0.0005 m².
 */
const WELL_CALIBRATED = { speedScaleRelSigma: 0.01, gyroBiasSigma: 0.0003, gyroScaleSigma: 0.003 };

/**
 * The filter works on this very graph object, so a test that changes the graph's frame or tiles
 * changes what the filter reads.
 */
interface Town {
  drawn: DrawnGraph;
  graph: TiledRoadGraph;
  filter: ParticleFilter;
}

/**
 * Options given by a test win over the default of 20 metres, since they are spread after it. The
 * frame is laid at the first of the drawn nodes, so poses written as plain numbers in the tests
 * count from there.
 */
function town(picture: string, options: DrawnOptions = {}, config: Partial<MapMatchConfig> = {}): Town {
  const drawn = drawnGraph(picture, { metres: 20, ...options });
  const graph = new TiledRoadGraph(memorySource(drawn.bytes), new LocalFrame(Object.values(drawn.at)[0]));
  return { drawn, graph, filter: new ParticleFilter(graph, config) };
}

/** Drives through the junctions in turn without a stop, to shortly before the last. */
function through({ drawn, graph }: Town, junctions: string): TrueMotion {
  // Each character of the string is the name of one junction, so names in these pictures can't be
  // longer than that.
  const route = routeThrough(graph, [...junctions].map(drawn.node));
  const path = drivenPath(graph, route);
  // Ending 50 m short leaves the car on its last road and not on the junction, where the expected
  // edge would be ambiguous.
  return move(graph, path, { legs: [{ toM: path.lengthM - 50, thenStandS: 0 }], startUs: 0 });
}

/** What dead reckoning would say of the motion, with a speed that is wrong by `scale`. */
function odometryOf(motion: TrueMotion, scale = 1): OdometryChunk[] {
  const chunker = new OdometryChunker();
  const chunks: OdometryChunk[] = [];
  for (let i = 1; i < motion.e.length; i++) {
    // The chunker takes distances that are never negative, so a backward step loses its sign here
    // and is told by `reverse` below.
    const dsM = Math.abs(motion.alongM[i] - motion.alongM[i - 1]) * scale;
    const step = {
      tUs: (i * 1e6) / RATE_HZ,
      dtS: 1 / RATE_HZ,
      dsM,
      dpsiRad: motion.headingRad[i] - motion.headingRad[i - 1],
      dpsiWhiteVar: 1e-7,
      stopped: motion.speedMps[i] === 0,
      yawUnknown: false,
      speedUnknown: false,
      source: 'ekf' as const,
      reverse: motion.speedMps[i] < 0,
    };
    chunks.push(...chunker.add(step, WELL_CALIBRATED));
  }
  // What is still in the chunker is not flushed. That is less than 2 m and less than 0.2 s of
  // driving, little beside the distances that the tests allow.
  return chunks;
}

/**
 * The totals start at zero because odometryOf makes a new chunker each time, whose distance and
 * turn count from zero too.
 */
function startAt(filter: ParticleFilter, motion: TrueMotion, posSigma = 5): void {
  const pose = { e: motion.e[0], n: motion.n[0], posSigma, psi: motion.headingRad[0], psiSigma: rad(3) };
  filter.init(pose, { distanceM: 0, turnRad: 0 });
}

/** Dead reckoning from the start of the motion: what the matcher is told beside each chunk. */
function priorsOf(chunks: OdometryChunk[], motion: TrueMotion): FilterPrior[] {
  let [e, n, psi] = [motion.e[0], motion.n[0], motion.headingRad[0]];
  return chunks.map(({ dsM, dpsiRad, distanceM, reverse }) => {
    // The turn is applied before the way, so a chunk is driven along the heading at its end.
    // Headings run clockwise from north, hence the sine for east and the cosine for north.
    psi += dpsiRad;
    e += (reverse ? -dsM : dsM) * Math.sin(psi);
    n += (reverse ? -dsM : dsM) * Math.cos(psi);
    // The doubt grows by 2 % of the way: 5 m at the start, 15 m after 500 m.
    return { e, n, psi, posSigma: 5 + 0.02 * distanceM, psiSigma: rad(3) };
  });
}

/** How far the heaviest cluster is from the car after all these chunks. */
function missAfter(filter: ParticleFilter, chunks: OdometryChunk[], motion: TrueMotion): number {
  // A filter that is still searching gets no priors, since they would give away the start that it
  // has to find. The state is read once, so this holds for the whole drive even when the car is
  // found on the way.
  const priors = filter.output().state === 'init' ? [] : priorsOf(chunks, motion);
  chunks.forEach((chunk, i) => {
    filter.onOdometry(chunk, priors[i] ?? null);
    filter.output(); // as the navigator does; only whoever asks learns that the car was found
  });
  const [best] = filter.output().clusters;
  const last = motion.e.length - 1;
  return Math.hypot(best.e - motion.e[last], best.n - motion.n[last]);
}

describe('without any fix, the matcher', () => {
  it('follows the branch that the car takes in a tunnel', () => {
    const fork = `
                                        +-----------D
                                       /
      A---------------------B---------C-------------E
    `;
    // Both branches are the same kind of road, so only the way the car turned can tell them apart.
    const look = { roads: { ABC: 'primary', CD: 'primary tunnel', CE: 'primary tunnel' } };
    for (const branch of ['D', 'E']) {
      const world = town(fork, look);
      const motion = through(world, `ABC${branch}`);
      startAt(world.filter, motion);
      expect(missAfter(world.filter, odometryOf(motion), motion)).toBeLessThan(15);
      const { state, clusters } = world.filter.output();
      expect([state, clusters[0].edge]).toEqual(['tracking', world.drawn.edge(`C${branch}`)]);
    }
  });

  it('tells parallel streets apart by where the car turned, though its odometer is 2 % off', () => {
    const ladder = `
      A-----------------B--C--D--E
                        |  |  |  |
                        |  |  |  |
                        |  |  |  |
      1-----------------2--3--4--5
    `;
    const world = town(ladder);
    const motion = through(world, 'ABCD432');
    startAt(world.filter, motion);
    // The odometer says 102 m for every 100 m driven, which is two sigmas of the 1 % that the
    // chunks claim for their scale.
    expect(missAfter(world.filter, odometryOf(motion, 1.02), motion)).toBeLessThan(20);
    expect(world.filter.output().clusters[0].edge).toBe(world.drawn.edge('23'));
  });

  it('stays on a bridge and on the road under it', () => {
    const crossing = `
                   C
                   |
                   |
      A------------|--------------B
                   |
                   |
                   D
    `;
    for (const way of ['AB', 'CD']) {
      const world = town(crossing, { roads: { AB: 'primary bridge' } });
      const motion = through(world, way);
      startAt(world.filter, motion);
      expect(missAfter(world.filter, odometryOf(motion), motion)).toBeLessThan(10);
      // An entry without an edge differs from the road too, so weight beside the roads would count
      // as elsewhere.
      const elsewhere = world.filter.roadWeights().filter(road => road.edge !== world.drawn.edge(way));
      expect(elsewhere.reduce((sum, road) => sum + road.weight, 0)).toBeLessThan(0.1);
    }
  });

  it('leaves a roundabout where the car left it', () => {
    // In a template literal two backslashes make one, so rows that have them look one column too
    // wide here and line up in the picture itself.
    const roundabout = `
                  N
                  |
                  |
                  |
                  |
                  |
                  2
                 / \\
      W---------1   3---------E
                 \\ /
                  4
                  |
                  |
                  |
                  |
                  |
                  S
    `;
    // The order of the digits is the lawful direction: 1, 4, 3, 2 and back to 1, which is west,
    // south, east, north. The routes below follow it and leave after one, two and three quarters
    // of the circle.
    const look = { roads: { 14321: 'primary oneway roundabout' }, metres: 14 };
    for (const [way, exit] of [
      ['W14S', '4S'],
      ['W143E', '3E'],
      ['W1432N', '2N'],
    ]) {
      const world = town(roundabout, look);
      const motion = through(world, way);
      startAt(world.filter, motion);
      expect(missAfter(world.filter, odometryOf(motion), motion)).toBeLessThan(12);
      expect(world.filter.output().clusters[0].edge).toBe(world.drawn.edge(exit));
    }
  });

  it('finds a car that started anywhere, once its turns fit one way only', () => {
    // The blocks differ in width and height, so the distances between turns tell streets apart
    // that the turns alone would not.
    const quarter = `
      A-------B----C------------D
      |       |    |            |
      |       |    |            |
      E-------F----G------------H
      |            |            |
      |            |            |
      |            |            |
      I------------J------------K
    `;
    const world = town(quarter);
    const motion = through(world, 'IEFBCGJKHD');
    const [e, n] = world.graph.frame.toEnu(world.drawn.at.F);
    // Only a circle of 400 m around F is told, neither heading nor street, so the filter must
    // begin in its searching state.
    expect(world.filter.initUnknown({ e, n, radiusM: 400 }, { distanceM: 0, turnRad: 0 })).toBe(true);
    expect(world.filter.output().state).toBe('init');
    expect(missAfter(world.filter, odometryOf(motion), motion)).toBeLessThan(20);
    expect(world.filter.output().state).not.toBe('init');
  });

  it('backs with a reversing car, which still faces forwards', () => {
    const world = town('A--------------B');
    const path = drivenPath(world.graph, routeThrough(world.graph, [...'AB'].map(world.drawn.node)));
    // The second leg ends before the first one did, which makes the car back up by 80 m after
    // standing for 2 s.
    const legs = [
      { toM: 200, thenStandS: 2 },
      { toM: 120, thenStandS: 0 },
    ];
    const motion = move(world.graph, path, { legs, startUs: 0 });
    startAt(world.filter, motion);
    expect(missAfter(world.filter, odometryOf(motion), motion)).toBeLessThan(15);
    // A matcher that took backing for a turn would face west and be off by π here, although its
    // position could still be right.
    expect(Math.abs(wrap(world.filter.output().clusters[0].headingRad - Math.PI / 2))).toBeLessThan(0.1);
  });

  it('turns round with the car in the middle of a street', () => {
    const world = town('A--------------------B');
    const motion = through(world, 'AB');
    startAt(world.filter, motion);
    // After 200 m the car turns back within 15 m.
    let [e, psi, turnRad] = [motion.e[0], Math.PI / 2, 0];
    for (const chunk of odometryOf(motion)) {
      // The half turn is spread over the distance, so a chunk of 2 m turns by 2/15 of π, or 24°. A
      // chunk belongs to the bend when its end does.
      const dpsiRad = chunk.distanceM > 200 && chunk.distanceM <= 215 ? (chunk.dsM / 15) * Math.PI : 0;
      turnRad += dpsiRad;
      psi += dpsiRad;
      e += chunk.dsM * Math.sin(psi);
      // The running total has to be replaced together with the chunk's own turn, or the two would
      // contradict each other.
      world.filter.onOdometry({ ...chunk, dpsiRad, turnRad }, { e, n: 0, psi, posSigma: 10, psiSigma: 0.05 });
    }
    const [best] = world.filter.output().clusters;
    expect(Math.abs(best.e - e)).toBeLessThan(20);
    // From east, half a turn to the right gives 3π/2, which is the same heading as −π/2: west.
    expect(best.headingRad).toBeCloseTo(-Math.PI / 2, 1);
  });

  it('brings a fast car back to the road that it was said to be beside', () => {
    const world = town('A----------------------------B');
    const motion = through(world, 'AB');
    // The pose is 60 m south of the road with a sigma of 5 m, twelve sigmas away, so the filter
    // starts off the roads.
    const pose = { e: motion.e[0], n: -60, posSigma: 5, psi: Math.PI / 2, psiSigma: 0.05 };
    world.filter.init(pose, { distanceM: 0, turnRad: 0 });
    expect(world.filter.output().state).toBe('offroad');
    // Each chunk's end is moved so that its distance over its time is 15 m/s, whatever the
    // simulated speed was.
    const fast = odometryOf(motion).map(chunk => ({ ...chunk, t1Us: chunk.t0Us + (chunk.dsM / 15) * 1e6 }));
    // The priors built in there start from the motion, which is on the road; only the pose above
    // put the car beside it.
    missAfter(world.filter, fast.slice(0, 80), motion);
    expect(world.filter.output().clusters[0].edge).toBe(world.drawn.edge('AB'));
  });

  it('says so when the car turned where there is no road', () => {
    const world = town('A----------------------B');
    const straight = odometryOf(through(world, 'AB'));
    startAt(world.filter, through(world, 'AB'));
    // Half-way, the car turns right within 20 m and drives on.
    let turnRad = 0;
    for (const chunk of straight) {
      // A quarter turn over 20 m makes 9° for a chunk of 2 m.
      const dpsiRad = chunk.distanceM > 200 && chunk.distanceM <= 220 ? (chunk.dsM / 20) * (Math.PI / 2) : 0;
      turnRad += dpsiRad;
      world.filter.onOdometry({ ...chunk, dpsiRad, turnRad }, null);
      if (chunk.distanceM < 220) expect(world.filter.takeLostTurn()).toBe(false);
    }
    expect(world.filter.takeLostTurn()).toBe(true);
    // Taking the report also clears it, so one lost turn is told once.
    expect(world.filter.takeLostTurn()).toBe(false);
  });

  it('leaves the map with the car at its edge', () => {
    const yard = { roads: { AB: 'service' } };
    const world = town('A-----B', { ...yard, nodes: { B: 'boundary' } });
    // The motion comes from a town with a longer road, so the car drives on where the filter's own
    // map ends at B. The test relies on A being the origin of both frames.
    const motion = through(town('A---------B', yard), 'AB');
    startAt(world.filter, motion);
    expect(missAfter(world.filter, odometryOf(motion), motion)).toBeLessThan(15);
    expect(world.filter.output().state).toBe('offroad');
  });
});

describe('at a junction', () => {
  const junction = `
            C
            |
    A-------B-------D
            |
            E
  `;

  // The number is how likely the way to C is, compared with the mean of the two ordinary ways to D
  // and E.
  it.each<[string, DrawnOptions, number]>([
    ['all ways are alike', {}, 1],
    ['private roads are less likely', { roads: { BC: 'private' } }, 0.3],
    ['so are yards', { roads: { BC: 'service' } }, 0.5],
    ['forbidden turns are rare', { turns: { ABC: 'no' } }, 0.05],
    ['and wrong ways up a one-way', { roads: { CB: 'oneway' } }, 0.02],
  ])('%s', (_, options, share) => {
    // No weighing, so that the particles show what they chose.
    const world = town(junction, options, { particles: 4000, offRoadShare: 0, evalIntervalM: 1000 });
    const motion = through(world, 'ABD');
    startAt(world.filter, motion, 1);
    for (const chunk of odometryOf(motion).filter(({ distanceM }) => distanceM < 190)) {
      world.filter.onOdometry(chunk, null);
    }
    const weightOn = (ends: string) =>
      world.filter.roadWeights().find(({ edge }) => edge === world.drawn.edge(ends))?.weight ?? 0;
    const likelihood = weightOn('BC') / ((weightOn('BD') + weightOn('BE')) / 2);
    expect(likelihood).toBeGreaterThan(0.7 * share);
    expect(likelihood).toBeLessThan(1.4 * share);
  });
});

describe('the cloud', () => {
  const block = `
    A------B------C
    |      |      |
    |      |      |
    D------E------F
  `;

  it('is the same to the last bit whenever the drive is the same', () => {
    // Each run builds its own town and filter, so nothing is carried over from the first to the
    // second.
    const views = [1, 2].map(() => {
      const world = town(block);
      const motion = through(world, 'DABEFC');
      startAt(world.filter, motion);
      missAfter(world.filter, odometryOf(motion), motion);
      return world.filter.particles();
    });
    expect(views[0]).toEqual(views[1]);
  });

  it('moves with the frame', () => {
    const [here, there] = [town(block), town(block)];
    const motion = through(here, 'DABEFC');
    const chunks = odometryOf(motion);
    for (const { filter } of [here, there]) {
      startAt(filter, motion);
      for (const chunk of chunks.slice(0, 100)) filter.onOdometry(chunk, null);
    }
    // The old frame is kept before it is replaced, because the result has to be converted back
    // into it for the comparison.
    const { frame } = there.graph;
    there.graph.setFrame(new LocalFrame(frame.toCoordinate(1000, -700)));
    // Graph and filter have to move by the same offset: the origin goes 1000 m east and 700 m
    // south, so what was at e = 300 is now at −700.
    there.filter.reframe(1000, -700);
    for (const { filter } of [here, there]) {
      for (const chunk of chunks.slice(100)) filter.onOdometry(chunk, null);
    }
    const [a] = here.filter.output().clusters;
    const [b] = there.filter.output().clusters;
    const moved = there.graph.frame.toCoordinate(b.e, b.n);
    const [e, n] = frame.toEnu(moved);
    expect(Math.hypot(e - a.e, n - a.n)).toBeLessThan(2);
  });

  it('goes on searching the same neighbourhood when the frame moves', () => {
    // Resampled, and so searched, at every weighing.
    const world = town(`A${'-'.repeat(50)}B`, {}, { offRoadMinWeight: 1 });
    const { filter, graph } = world;
    const chunks = odometryOf(through(world, 'AB')).filter(({ distanceM }) => distanceM < 30);
    filter.initUnknown({ e: 300, n: 0, radiusM: 60 }, { distanceM: 0, turnRad: 0 });
    graph.setFrame(new LocalFrame(graph.frame.toCoordinate(500, 0)));
    filter.reframe(500, 0);
    for (const chunk of chunks) filter.onOdometry(chunk, null);
    // Adding 500 brings a particle back into the old frame, where the search was centred on 300.
    // The radius of 60 m and less than 30 m of driving leave about 40 m to spare, while a centre
    // that had stayed behind would be 500 m off.
    const away = filter.particles().map(({ e }) => Math.abs(e + 500 - 300));
    expect(Math.max(...away)).toBeLessThan(130);
  });

  it('faces the lawful way after a stop on a one-way street, and keeps its weight beside the roads', () => {
    const weights = [false, true].map(penalizeOneway => {
      const { filter } = town('A------------B', { roads: { AB: 'oneway' } });
      // A heading sigma of π says practically nothing about the way the car faces, so both
      // directions of the road start with weight.
      const pose = { e: 130, n: 0, posSigma: 5, psi: Math.PI / 2, psiSigma: Math.PI };
      filter.init(pose, { distanceM: 0, turnRad: 0 }, { penalizeOneway });
      const lawful = filter.roadWeights().find(road => road.edge !== null && road.dir === 1);
      return { lawful: lawful!.weight, offRoad: filter.offRoadWeight() };
    });
    // The lawful share is taken of the weight on roads only. Without the penalty it stays below 90
    // %, with it it exceeds 97 %.
    expect(weights[0].lawful).toBeLessThan(0.9 * (1 - weights[0].offRoad));
    expect(weights[1].lawful).toBeGreaterThan(0.97 * (1 - weights[1].offRoad));
    // The penalty may only move weight between the directions of a road; what lies beside the
    // roads keeps its part.
    expect(weights[1].offRoad).toBeCloseTo(weights[0].offRoad, 9);
  });

  it('lets go of a start too wide to search', () => {
    const { filter } = town(block);
    const totals = { distanceM: 0, turnRad: 0 };
    expect(filter.initUnknown({ e: 0, n: 0, radiusM: 1000.5 }, totals)).toBe(false);
    // NaN fails every comparison, so a plain test for a radius above the limit would let it
    // through.
    expect(filter.initUnknown({ e: 0, n: 0, radiusM: Number.NaN }, totals)).toBe(false);
    expect(filter.isActive).toBe(false);
  });

  it('reads no more roads than a neighbourhood has, however lost the car is', () => {
    const { filter, graph } = town(block);
    // The spy still calls the real method and only records its arguments, of which the third is
    // the radius.
    const read = vi.spyOn(graph, 'edgesNear');
    filter.init({ e: 0, n: 0, posSigma: 50_000, psi: 0, psiSigma: 1 }, { distanceM: 0, turnRad: 0 });
    expect(Math.max(...read.mock.calls.map(([, , radiusM]) => radiusM))).toBeLessThanOrEqual(5000);
  });

  it('passes on that a tile is missing, for the navigator to end the matching', () => {
    const world = town('A------------------------B', { zoom: 17 });
    const motion = through(world, 'AB');
    startAt(world.filter, motion);
    const chunks = odometryOf(motion);
    // The motion had to be made before this, since it is built from the same graph.
    world.graph.tile = () => undefined;
    expect(() => missAfter(world.filter, chunks, motion)).toThrow(/^empty or missing tile/);
  });
});

describe('a fix', () => {
  const totals = { distanceM: 0, turnRad: 0 };

  function parkedOn(picture: string) {
    const world = town(picture);
    // With both sigmas at zero the whole cloud stands at one point of the road and faces east.
    world.filter.init({ e: 100, n: 0, posSigma: 0, psi: Math.PI / 2, psiSigma: 0 }, totals);
    return world;
  }

  it.each([
    ['close enough to every doubt', 29, true],
    ['too far from every particle', 31, false],
  ])('%s', (_, awayM, found) => {
    // Five sigmas of √(5² + 2²) m and half a road's width make 29.9 m.
    const { filter } = parkedOn('A---------B');
    // Five times 5.39 m is 26.9 m, and half the road adds 3 m: 29 m is just within reach, 31 m
    // just beyond.
    const fix = { e: 100, n: awayM, sigmaM: 5, coarse: false, lagS: 0 };
    expect(filter.onFix(fix)).toBe(found);
  });

  it('counts once per ten metres, however often it comes', () => {
    const { filter } = parkedOn('A---------B');
    const fix = { e: 110, n: 0, sigmaM: 5, coarse: false, lagS: 0 };
    filter.onFix(fix);
    const once = filter.particles();
    // No odometry comes in between, so the car has not moved and the repeated fixes must leave
    // every particle as it was.
    for (let i = 0; i < 20; i++) filter.onFix(fix);
    expect(filter.particles()).toEqual(once);
    expect(filter.updateTimes).toHaveLength(1);
  });

  it('speaks of where the car was when it was taken', () => {
    const world = town('A----------------------------B');
    const motion = through(world, 'AB');
    const shifts = [0, 1].map(lagS => {
      // The same filter is started again for the second lag, so the new start must leave nothing
      // of the first round.
      startAt(world.filter, motion, 15);
      const chunks = odometryOf(motion).slice(0, 100);
      missAfter(world.filter, chunks, motion);
      const before = world.filter.output().clusters[0].e;
      const { dsM, t0Us, t1Us } = chunks[chunks.length - 1];
      const speed = dsM / ((t1Us - t0Us) / 1e6);
      // The fix lies as far back as the car drove during the lag, 20 m for one second at 20 m/s.
      // When the filter allows for the lag, both rounds say the same about the car's place now,
      // and the shifts agree to half a metre.
      world.filter.onFix({ e: before - speed * lagS, n: 0, sigmaM: 3, coarse: false, lagS });
      return world.filter.output().clusters[0].e - before;
    });
    expect(shifts[1]).toBeCloseTo(shifts[0], 0);
  });

  it('decides between two streets, unless it is a coarse one', () => {
    const streets = `
      A------------------B

      C------------------D
    `;
    const weights = [false, true].map(coarse => {
      const { filter, drawn } = town(streets);
      // The start lies south of the upper street with a sigma of 20 m, so both streets hold
      // particles before the fix comes.
      filter.init({ e: 200, n: -20, posSigma: 20, psi: Math.PI / 2, psiSigma: 0.1 }, totals);
      expect(filter.onFix({ e: 200, n: 0, sigmaM: 6, coarse, lagS: 0 })).toBe(true);
      const wrong = filter.roadWeights().find(road => road.edge === drawn.edge('CD'));
      // When no particle is left on the wrong street it has no entry, which counts as zero.
      return wrong?.weight ?? 0;
    });
    expect(weights[0]).toBeLessThan(0.02);
    // A coarse fix is accepted as well, but must leave the other street enough weight to win
    // later.
    expect(weights[1]).toBeGreaterThan(0.05);
  });
});
