import { describe, expect, it } from 'vitest';
import type { DrawnOptions } from '../../../../maps/graph/drawn';
import { routeManeuvers } from './maneuvers';
import { drawnRoads } from './testing/drawnRoads';

/** What is told between departure and arrival, each with its junction. */
function told(town: ReturnType<typeof drawnRoads>, from: string, to: string): string {
  const maneuvers = routeManeuvers(town.graph, town.plan(from, to));
  expect([maneuvers[0].kind, maneuvers.at(-1)!.kind]).toEqual(['depart', 'arrive']);
  return maneuvers
    .slice(1, -1)
    .map(({ kind, exit, lat, lon }) => {
      const [at] = Object.entries(town.at).find(([, place]) => place.lat === lat && place.lon === lon)!;
      return `${kind}${exit ? ` ${exit}` : ''} at ${at}`;
    })
    .join(', ');
}

describe('at a junction', () => {
  const crossing = `
            C
            |
      A-----B-----D
            |
            E
  `;
  // From B the ways lead 27° to the left (C), straight on (D), and 34° (E) and 72° (F) to the right.
  const fan = `
                C

      A-----B         D

        G      E



              F
  `;
  const side = `
      A-----B-----C
            |
            D
  `;

  it.each<[string, string, Record<string, string>, string, string]>([
    ['a turn', crossing, {}, 'AB BE', 'right at B'],
    ['straight on', crossing, {}, 'AB BD', ''],
    [
      'out of a side street, the other arm being oncoming',
      side,
      { ABC: 'primary oneway' },
      'DB BC',
      'right at B',
    ],
    ['where straight on is barred', crossing, { DB: 'oneway', BC: 'service' }, 'AB BE', 'right at B'],
    ['a road that only bends', 'A-----B\\n      |\\n      C', {}, 'AB BC', ''],
    ['a main road that bends past a street', fan, { ABE: 'primary', BD: '' }, 'AB BE', 'slight-right at B'],
    ['a main road that bends past a driveway', fan, { ABE: 'primary', BD: 'service' }, 'AB BE', ''],
    ['a main road that turns past one', fan, { ABF: 'primary', BD: 'service' }, 'AB BF', 'right at B'],
    ['the left arm of a wide Y', fan, { BC: '', BE: '' }, 'AB BC', 'keep-left at B'],
    ['the right arm of a wide Y', fan, { BC: '', BE: '' }, 'AB BE', 'slight-right at B'],
    ['the main road at a Y', fan, { ABC: 'primary', BE: '' }, 'AB BC', ''],
    [
      'onto a ramp',
      fan,
      { ABD: 'motorway oneway', BE: 'motorway link oneway' },
      'AB BE',
      'slight-right at B',
    ],
    ['past a ramp', fan, { ABD: 'motorway oneway', BE: 'motorway link oneway' }, 'AB BD', ''],
    [
      'from a ramp onto the motorway',
      fan,
      { ABD: 'motorway oneway', GB: 'motorway link oneway' },
      'GB BD',
      '',
    ],
  ])('%s', (_, picture, roads, route, maneuvers) => {
    const [from, to] = route.split(' ');
    expect(told(drawnRoads(picture, { roads }), from, to)).toBe(maneuvers);
  });
});

it('tells a bend whose first metres run straight on, beside a road that really does', () => {
  const picture = `
             C
             |
             |
             |
    A-----B--+
           \\
            +-------D
  `;
  expect(told(drawnRoads(picture, { metres: 5 }), 'A', 'C')).toBe('slight-left at B');
  // Out of sight it is a bend of the road.
  expect(told(drawnRoads(picture, { metres: 50 }), 'A', 'C')).toBe('');
});

it('tells which exit of a roundabout to take', () => {
  const town = drawnRoads(
    `
            N
            |
            1
           / \\
      W---2   4---E
           \\ /
            3
            |
            S
    `,
    { roads: { 34123: 'roundabout oneway' } },
  );
  const exits = ['E', 'N', 'W'].map(to => told(town, 'S', to));
  expect(exits).toEqual([1, 2, 3].map(exit => `roundabout ${exit} at 3`));
  const waysM = ['E', 'N', 'W'].map(to => routeManeuvers(town.graph, town.plan('S', to))[1].throughM!);
  expect(waysM.map(wayM => Math.round(wayM / waysM[0]))).toEqual([1, 2, 3]);
});

it('tells both turns of an offset crossing', () => {
  const town = drawnRoads(`
        A
        |
    B---C--D---E
           |
           F
  `);
  expect(told(town, 'A', 'F')).toBe('left at C, right at D');
});

it('tells one U-turn where a car turns round in a short side road, and all turns where it goes farther', () => {
  const side = 'A--------------------B---------------C\n                     |\n                     D';
  const say = (metres: number, turns?: DrawnOptions['turns']) => {
    const town = drawnRoads(side, { metres, turns });
    const car = { ...town.place('AB'), headingRad: Math.PI / 2, speedMps: 10 };
    return routeManeuvers(town.graph, town.plan(car, 'A')).map(({ kind }) => kind);
  };
  expect(say(10)).toEqual(['depart', 'u-turn', 'arrive']);
  const each = ['depart', 'right', 'u-turn', 'left', 'arrive'];
  expect(say(20)).toEqual(each);
  // Where a sign forbids to turn round on the road itself.
  expect(say(10, { ABA: 'no' })).toEqual(each);
});

it('tells to turn round: a standing car at once, a moving one where the road ends', () => {
  const { graph, place, plan, at } = drawnRoads('A-----B');
  const car = { ...place('AB'), headingRad: Math.PI / 2 };
  const turned = [0, 10].map(speedMps => routeManeuvers(graph, plan({ ...car, speedMps }, 'A')));
  expect(turned).toMatchObject([
    [{ kind: 'depart' }, { kind: 'u-turn', atM: 0, turnRad: Math.PI }, { kind: 'arrive' }],
    [{ kind: 'depart' }, { kind: 'u-turn', atM: expect.closeTo(150, 0), ...at.B }, { kind: 'arrive' }],
  ]);
});
