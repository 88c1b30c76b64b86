import { EdgeFlag, NodeFlag } from '../../src/nav/mapmatch/graph/graphFormat';
import { type Box, type Extract, MISSING_NODE, type Position } from '../osm/extract';
import type { BuiltUp } from '../places/builtUp';
import type { Settlements } from '../places/settlements';
import { clipLine } from './clipLine';
import { closedNodes, findRestrictions } from './restrictions';
import { closesRoad, type RoadTags, roadTags } from './roadTags';
import type { RoadNetwork } from './writeGraph';

export interface Surroundings {
  settlements: Settlements;
  builtUp: BuiltUp;
}

export interface BuiltNetwork {
  network: RoadNetwork;
  /** How many turn restrictions were left out, by reason. */
  leftOut: Record<string, number>;
}

/** Makes the network of all roads that cars may drive on within the box, cut where roads meet. */
export function buildNetwork(extract: Extract, box: Box, surroundings: Surroundings): BuiltNetwork {
  const { ways } = extract;
  const roads: { way: number; tags: RoadTags }[] = [];
  for (let way = 0; way < ways.count; way++) {
    const tags = ways.tag(way, 'highway') ? roadTags(ways.tags(way)) : null;
    if (tags) roads.push({ way, tags });
  }
  const cutter = new RoadCutter(extract, box, surroundings);
  for (const { way } of roads) cutter.countUses(way);
  for (const { way, tags } of roads) cutter.cut(way, tags);

  const { network, closed } = cutter;
  const { restrictions, leftOut } = findRestrictions(extract, cutter);
  restrictions.push(...closedNodes(network, closed));
  return { network: { ...network, restrictions }, leftOut };
}

/** A point of a road: a node of the extract, or −1 where the road crosses the edge of the region. */
interface RoadPoint {
  node: number;
  /** Microdegrees. */
  lon: number;
  lat: number;
}

const AT_EDGE = -1;

const BIG_CITY_PEOPLE = 500_000;

class RoadCutter {
  readonly network: RoadNetwork = { nodes: [], edges: [], restrictions: [] };
  /** The network's node for each node of the extract, −1 for none. */
  readonly nodeOf: Int32Array;
  /** The network's edges by the way that they were cut from. */
  readonly edgesOfWay = new Map<number, number[]>();
  /** The network's nodes where something lets no car pass. */
  readonly closed = new Set<number>();
  /** How many roads pass each node of the extract, counted up to 2. One that is closed there counts as two. */
  private readonly uses: Uint8Array;
  private readonly boxE6: Box;

  constructor(
    private readonly extract: Extract,
    box: Box,
    private readonly surroundings: Surroundings,
  ) {
    this.nodeOf = new Int32Array(extract.nodes.count).fill(-1);
    this.uses = new Uint8Array(extract.nodes.count);
    this.boxE6 = box.map(degrees => Math.round(degrees * 1e6)) as unknown as Box;
  }

  countUses(way: number): void {
    const { first, refs } = this.extract.ways;
    for (let r = first[way]; r < first[way + 1]; r++) {
      const node = refs[r];
      if (node === MISSING_NODE || this.uses[node] === 2) continue;
      this.uses[node] = closesRoad(this.extract.nodes.tags(node)) ? 2 : this.uses[node] + 1;
    }
  }

  cut(way: number, tags: RoadTags): void {
    const edges: number[] = [];
    for (const stretch of this.stretchesInBox(way)) {
      let start = 0;
      for (let i = 1; i < stretch.length; i++) {
        if (i < stretch.length - 1 && this.uses[stretch[i].node] < 2) continue;
        edges.push(this.addEdge(way, tags, stretch.slice(start, i + 1)));
        start = i;
      }
    }
    this.edgesOfWay.set(way, edges);
  }

  /** The parts of a way that lie in the box and whose nodes the extract has. */
  private stretchesInBox(way: number): RoadPoint[][] {
    const { first, refs } = this.extract.ways;
    const stretches: RoadPoint[][] = [];
    let stretch: RoadPoint[] | null = null;
    for (let r = first[way] + 1; r < first[way + 1]; r++) {
      const [from, to] = [this.pointOf(refs[r - 1]), this.pointOf(refs[r])];
      const inside = from && to && clipLine([from.lon, from.lat], [to.lon, to.lat], this.boxE6);
      if (!inside) {
        stretch = null;
        continue;
      }
      const [enter, leave] = inside;
      if (!stretch) {
        stretch = [enter > 0 ? between(from, to, enter) : from];
        stretches.push(stretch);
      }
      stretch.push(leave < 1 ? between(from, to, leave) : to);
      if (leave < 1) stretch = null;
    }
    return stretches;
  }

  private pointOf(node: number): RoadPoint | null {
    if (node === MISSING_NODE) return null;
    const { lon, lat } = this.extract.nodes;
    return { node, lon: lon[node], lat: lat[node] };
  }

  private addEdge(way: number, tags: RoadTags, points: RoadPoint[]): number {
    const { nodes, ways } = this.extract;
    const hasSignals = points
      .slice(1, -1)
      .some(({ node }) => nodes.hasTags(node) && isSignals(nodes.tags(node)));
    const line = points.flatMap(({ lon, lat }) => [lon, lat]);
    return (
      this.network.edges.push({
        from: this.nodeAt(points[0], way),
        to: this.nodeAt(points[points.length - 1], way),
        cls: tags.cls,
        oneway: tags.oneway,
        flags: tags.flags | (hasSignals ? EdgeFlag.signals : 0) | this.settlementFlags(tags, line),
        maxspeedKph: tags.maxspeedKph,
        wayId: ways.ids[way],
        line,
      }) - 1
    );
  }

  /** The network's node at the end of an edge of a way, made when the first edge ends there. */
  private nodeAt({ node, lon, lat }: RoadPoint, way: number): number {
    if (node === AT_EDGE) return this.network.nodes.push({ lon, lat, flags: NodeFlag.boundary }) - 1;
    if (this.nodeOf[node] < 0) {
      const tags = this.extract.nodes.tags(node);
      const { first, refs } = this.extract.ways;
      const isWayEnd = node === refs[first[way]] || node === refs[first[way + 1] - 1];
      const flags =
        (isSignals(tags) ? NodeFlag.signals : 0) |
        (tags.highway === 'stop' ? NodeFlag.stop : 0) |
        // A way that stops at a node in its middle goes on where the extract has no data.
        (this.uses[node] < 2 && !isWayEnd ? NodeFlag.boundary : 0);
      this.nodeOf[node] = this.network.nodes.push({ lon, lat, flags }) - 1;
      if (closesRoad(tags)) this.closed.add(this.nodeOf[node]);
    }
    return this.nodeOf[node];
  }

  private settlementFlags(tags: RoadTags, line: number[]): number {
    const m = 2 * Math.floor(line.length / 4);
    const middle: Position = [line[m] / 1e6, line[m + 1] / 1e6];
    const { settlements, builtUp } = this.surroundings;
    const settlement = settlements.at(middle);
    const inCity = settlement?.kind === 'city';
    const isUrban = tags.urban ?? (inCity || settlement?.kind === 'town' || builtUp.along(line));
    return (
      (isUrban ? EdgeFlag.urban : 0) |
      (inCity ? EdgeFlag.city : 0) |
      (inCity && settlement.population >= BIG_CITY_PEOPLE ? EdgeFlag.bigCity : 0)
    );
  }
}

function isSignals(tags: Record<string, string>): boolean {
  return tags.highway === 'traffic_signals' || tags.crossing === 'traffic_signals';
}

function between(from: RoadPoint, to: RoadPoint, share: number): RoadPoint {
  return {
    node: AT_EDGE,
    lon: Math.round(from.lon + (to.lon - from.lon) * share),
    lat: Math.round(from.lat + (to.lat - from.lat) * share),
  };
}
