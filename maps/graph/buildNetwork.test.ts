/*
 * Checks how buildNetwork turns the ways of an extract into a road network: where roads are cut,
 * which flags nodes and edges get, which turns are forbidden and what a way's tags amount to. The
 * maps are drawn as text and go through networkOf, which builds the extract and the network and
 * names the results by the picture's letters, so that expectations read like the drawing. A
 * lower-case x in a way stands for a node that the extract lacks.
 */
import { describe, expect, it } from 'vitest';
import { EdgeFlag, NodeFlag, Oneway, RoadClass } from '../../src/nav/mapmatch/graph/graphFormat';
import { type DrawnMap, drawnExtract } from '../osm/drawnExtract';
import type { Box } from '../osm/extract';
import { BuiltUp } from '../places/builtUp';
import { Settlements } from '../places/settlements';
import { buildNetwork } from './buildNetwork';

/** The network of a picture's ways; its edges and nodes are called by the letters where they end. */
function networkOf(picture: string, map: DrawnMap, box?: Box) {
  const extract = drawnExtract(picture, map);
  const region = box ?? extract.bounds;
  const surroundings = { settlements: new Settlements(extract), builtUp: new BuiltUp(extract, region) };
  const { network, leftOut } = buildNetwork(extract, region, surroundings);
  const letters = picture.match(/[A-Z]/g)!;
  // Looks for the extract's node at exactly the same position and takes the letter with its index,
  // so the extract must hold its nodes in the order in which the letters are read from the
  // picture. A point made where a road crosses the box matches no node: findIndex gives −1,
  // letters[-1] is undefined and the name becomes '*'.
  const nameOf = (n: number) => {
    const { lon, lat } = network.nodes[n];
    const index = extract.nodes.lon.findIndex((other, i) => other === lon && extract.nodes.lat[i] === lat);
    return letters[index] ?? '*';
  };
  const endsOf = (e: number) => nameOf(network.edges[e].from) + nameOf(network.edges[e].to);
  // Edges are keyed by their ends in the direction of their way, so of two edges with the same
  // ends only the later one would remain. The same holds for several nodes called '*'.
  return {
    edges: Object.fromEntries(network.edges.map((edge, e) => [endsOf(e), edge])),
    nodeFlags: Object.fromEntries(network.nodes.map(({ flags }, n) => [nameOf(n), flags])),
    turns: network.restrictions.map(r => `${endsOf(r.from)} ${nameOf(r.via)} ${endsOf(r.to)}`),
    leftOut,
    extract,
  };
}

const residential = { highway: 'residential' };

describe('the road network', () => {
  it('is cut where roads for cars meet and nowhere else', () => {
    const { edges } = networkOf(
      `
        A---B---C---D---E
            |   |   |
            F   G   H
      `,
      {
        ways: { ABCDE: residential, FB: residential, GC: { highway: 'footway' }, DH: { highway: 'service' } },
      },
    );
    // Two roads use B and D, which cuts ABCDE there. C is also on the footway, but that isn't a
    // road for cars, so its count stays at 1 and BD runs through it.
    expect(Object.keys(edges).sort()).toEqual(['AB', 'BD', 'DE', 'DH', 'FB']);
    // Three points of two numbers each: B, C and D. C no longer splits the road but still shapes
    // its line.
    expect(edges.BD.line).toHaveLength(6);
    expect(edges.AB.wayId).toBe(edges.DE.wayId);
  });

  it('ends at the edge of the region and where the extract lacks a node', () => {
    const picture = `
      A---B---C---D
          |
          E---F
    `;
    // E is the last node of FEx that the extract has, so that way yields only FE.
    const ways = { ABCD: residential, BE: residential, FEx: residential };
    const { extract } = networkOf(picture, { ways });
    // A to D spans the whole width and C to D a third of it, so taking a sixth off the east side
    // cuts CD in half.
    const [west, south, east, north] = extract.bounds;
    // Half of the way from C to D lies outside.
    const { edges, nodeFlags } = networkOf(picture, { ways }, [west, south, east - (east - west) / 6, north]);
    expect(Object.keys(edges).sort()).toEqual(['AB', 'B*', 'BE', 'FE']);
    const { line } = edges['B*'];
    // The second number from the end is the longitude of the last point, in microdegrees. A
    // precision of −1 allows a difference of up to 5, which leaves room for rounding.
    expect(line.at(-2)).toBeCloseTo((east - (east - west) / 6) * 1e6, -1);
    expect(nodeFlags).toMatchObject({ '*': NodeFlag.boundary, B: 0, F: 0 });
  });

  it('marks the end of a road that goes on where the extract has no data', () => {
    // A is used once and is neither the first nor the last node of xABx, so the road must go on
    // beyond it. B has the same place in that way, but CB uses it too, which makes it a junction.
    // C is the true end of its way.
    const { nodeFlags } = networkOf('A--B--C', { ways: { xABx: residential, CB: residential } });
    expect(nodeFlags).toEqual({ A: NodeFlag.boundary, B: 0, C: 0 });
  });

  it('keeps lights with the junction, or with the road between two junctions', () => {
    const { edges, nodeFlags } = networkOf('A--B--C--D--E', {
      ways: { ABC: residential, CDE: { ...residential, lit: 'yes' } },
      nodes: { C: { highway: 'traffic_signals' }, D: { highway: 'crossing', crossing: 'traffic_signals' } },
    });
    // C is where two roads meet, so its lights belong to the node. D lies inside CE, where no node
    // is made, so its lights can only be kept as a flag of that edge.
    expect(nodeFlags.C).toBe(NodeFlag.signals);
    expect([edges.AC.flags & EdgeFlag.signals, edges.CE.flags & EdgeFlag.signals]).toEqual([
      0,
      EdgeFlag.signals,
    ]);
  });

  it('knows towns by their centre, and houses along the road elsewhere', () => {
    const picture = `
      A---------------------------B
                                  C
                                 D
    `;
    // CDC is a building beside the B end of the road. By itself it doesn't make the road urban, as
    // the first expectation shows.
    const ways = { AB: residential, CDC: { building: 'yes' } };
    // The place is looked up at the middle point of the line. AB has two points, so the index is 2
    // * floor(4 / 4) = 2, which is B, the end next to C.
    const flagsAt = (place: Record<string, string>) =>
      networkOf(picture, { ways, nodes: { C: place }, metres: 100 }).edges.AB.flags &
      (EdgeFlag.urban | EdgeFlag.city | EdgeFlag.bigCity);
    expect(flagsAt({})).toBe(0);
    // A village is neither town nor city, so the answer is left to the houses along the road.
    expect(flagsAt({ place: 'village', name: 'Х', population: '900' })).toBe(0);
    expect(flagsAt({ place: 'town', name: 'Х', population: '90000' })).toBe(EdgeFlag.urban);
    // 900000 people are above the 500000 from which a city also gets the bigCity flag.
    expect(flagsAt({ place: 'city', name: 'Х', population: '900000' })).toBe(
      EdgeFlag.urban | EdgeFlag.city | EdgeFlag.bigCity,
    );
  });
});

describe('turn restrictions', () => {
  // Extra tags come last, so a case can add to the default no_left_turn or replace it.
  const restriction = (members: Record<string, string>, tags = {}) => ({
    tags: { type: 'restriction', restriction: 'no_left_turn', ...tags },
    members,
  });

  it('name the edges that touch the junction, and only those that a car can take that way', () => {
    const { turns, leftOut } = networkOf(
      `
        A---B---C
            |
        D---E---F
      `,
      {
        ways: {
          AB: residential,
          BC: residential,
          EB: { ...residential, oneway: 'yes' },
          DEF: residential,
        },
        relations: [
          restriction({ from: 'EB', via: 'B', to: 'AB' }),
          restriction({ from: 'AB', via: 'B', to: 'EB' }),
          restriction({ from: 'DEF', via: 'E', to: 'EB' }),
          restriction({ from: 'AB', via: 'B', to: 'missing' }),
          restriction({ from: 'AB', via: 'B', to: 'BC' }, { except: 'motorcar;bus' }),
        ],
      },
    );
    // Edges keep the names of their own direction: the turn leaves B towards A, yet its last edge
    // is called AB.
    expect(turns).toEqual(['EB B AB']);
    // AB to EB would enter a one-way road from its end. DEF is cut at E, so both DE and EF touch
    // the junction and the edge meant is unclear. The restriction that excepts motorcar doesn't
    // concern cars and is dropped without being counted.
    expect(leftOut).toEqual({
      'turn restrictions between roads that no car may take': 1,
      'turn restrictions of a road that runs on past the junction': 1,
      'turn restrictions with members missing': 1,
    });
  });
});

it.each([
  [{ barrier: 'bollard', foot: 'yes' }, ['AB B BC', 'BC B AB']],
  [{ barrier: 'lift_gate', access: 'no' }, ['AB B BC', 'BC B AB']],
  [{ barrier: 'bollard', motor_vehicle: 'yes' }, []],
  [{ barrier: 'gate' }, []],
])('a road with %o lets cars pass or not', (barrier, forbidden) => {
  // A node that closes the road counts as two uses, so ABC is cut at B although no other road
  // meets it there.
  const { turns, nodeFlags } = networkOf('A--B--C--D', {
    ways: { ABC: residential, CD: residential },
    nodes: { B: barrier },
  });
  // The closure is written as one forbidden turn for each way through B. Where cars may pass, B
  // isn't cut and there is nothing to forbid.
  expect(turns).toEqual(forbidden);
  // Without a cut B has no node in the network, hence the fallback to 0. With one, the barrier
  // leaves no flag on it.
  expect(nodeFlags.B ?? 0).toBe(0);
});

it('a barrier at a junction closes none of its roads', () => {
  const picture = 'A--B--C\n   |\n   D';
  const { turns } = networkOf(picture, {
    ways: { ABC: residential, BD: residential },
    nodes: { B: { barrier: 'bollard' } },
  });
  // B is still noted as closed when its node is made, but three edges meet here instead of two,
  // and closedNodes then forbids nothing.
  expect(turns).toEqual([]);
});

describe('the tags of a road', () => {
  const tagsOf = (tags: Record<string, string>) => {
    const { edges } = networkOf('A--B', { ways: { AB: { highway: 'primary', ...tags } } });
    const { cls, oneway, flags, maxspeedKph } = edges.AB ?? {};
    // The attributes bit is masked out so that the cases below name only the flags that the tags
    // themselves bring.
    return { cls, oneway, maxspeedKph, flags: flags & ~EdgeFlag.attributes };
  };

  it.each([
    [{ highway: 'living_street' }, { cls: RoadClass.livingStreet }],
    [{ highway: 'trunk_link' }, { cls: RoadClass.trunk, flags: EdgeFlag.link }],
    [{ highway: 'motorway' }, { oneway: Oneway.forward }],
    [{ oneway: '-1' }, { oneway: Oneway.backward }],
    [{ junction: 'roundabout' }, { oneway: Oneway.forward, flags: EdgeFlag.roundabout }],
    [{ access: 'private', motor_vehicle: 'yes' }, { flags: 0 }],
    [{ access: 'private', bridge: 'viaduct', tunnel: 'no' }, { flags: EdgeFlag.private | EdgeFlag.bridge }],
    [{ access: 'destination' }, { flags: EdgeFlag.noThrough }],
    [{ highway: 'service', service: 'parking_aisle' }, { flags: EdgeFlag.minorService }],
    [{ surface: 'gravel' }, { flags: EdgeFlag.unpaved }],
    [{ maxspeed: '60' }, { maxspeedKph: 60 }],
    [{ maxspeed: '30 mph' }, { maxspeedKph: 48 }],
    [{ maxspeed: 'UA:urban' }, { maxspeedKph: 50, flags: EdgeFlag.urban }],
    [{ maxspeed: 'UA:motorway' }, { maxspeedKph: 130 }],
    [{ maxspeed: 'signals' }, { maxspeedKph: 0 }],
  ])('%j', (tags, expected) => {
    // Only the fields that a case names are compared. For example, 30 mph is 48.28 km/h and is
    // kept as 48.
    expect(tagsOf(tags)).toMatchObject(expected);
  });

  it('closes a road to cars', () => {
    const closed: Record<string, string>[] = [
      { access: 'no' },
      { vehicle: 'agricultural' },
      { highway: 'footway' },
      { area: 'yes' },
    ];
    for (const tags of closed) {
      // The tags of a case come after the default, so footway replaces track while the other cases
      // close a track.
      expect(networkOf('A--B', { ways: { AB: { highway: 'track', ...tags } } }).edges).toEqual({});
    }
  });
});
