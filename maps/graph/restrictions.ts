import { Oneway, RestrictionKind } from '../../src/nav/mapmatch/graph/graphFormat';
import type { Extract } from '../osm/extract';
import type { RoadNetwork, TurnRestriction } from './writeGraph';

/** A network together with where its nodes and edges come from. */
export interface CutRoads {
  network: RoadNetwork;
  /** The network's node for each node of the extract, −1 for none. */
  nodeOf: Int32Array;
  edgesOfWay: Map<number, number[]>;
}

/** Finds the turn restrictions that hold for cars and name roads and a junction of the network. */
export function findRestrictions(
  { relations }: Extract,
  { network, nodeOf, edgesOfWay }: CutRoads,
): { restrictions: TurnRestriction[]; leftOut: Record<string, number> } {
  const restrictions: TurnRestriction[] = [];
  const leftOut: Record<string, number> = {};

  /** The edges of a way that cars may drive towards the node, or away from it. */
  const edgesAt = (way: number, node: number, side: 'towards' | 'away') =>
    (edgesOfWay.get(way) ?? []).filter(e => {
      const { from, to, oneway } = network.edges[e];
      const [forward, backward] = side === 'towards' ? [to, from] : [from, to];
      return (
        (forward === node && oneway !== Oneway.backward) || (backward === node && oneway !== Oneway.forward)
      );
    });

  for (let r = 0; r < relations.count; r++) {
    const rule = relations.tag(r, 'restriction:motorcar') ?? relations.tag(r, 'restriction');
    const kind = /^(no|only)_/.exec(rule ?? '')?.[1] as keyof typeof RestrictionKind | undefined;
    if (!kind || /\bmotorcar\b/.test(relations.tag(r, 'except') ?? '')) continue;

    const members = relations.members[r];
    const [froms, vias, tos] = ['from', 'via', 'to'].map(role =>
      members.filter(member => member.role === role),
    );
    const drop = (why: string) => {
      leftOut[`turn restrictions ${why}`] = (leftOut[`turn restrictions ${why}`] ?? 0) + 1;
    };
    if (
      froms.length === 0 ||
      vias.length === 0 ||
      tos.length === 0 ||
      members.some(({ index }) => index < 0)
    ) {
      drop('with members missing');
      continue;
    }
    if (vias.length > 1 || vias[0].kind !== 'node') {
      drop('over more than one junction');
      continue;
    }
    const via = nodeOf[vias[0].index];
    const from = froms.flatMap(({ index }) => edgesAt(index, via, 'towards'));
    const to = tos.flatMap(({ index }) => edgesAt(index, via, 'away'));
    // Where a road runs on past the junction, nothing tells which of its halves is meant.
    if (from.length > froms.length || to.length > tos.length) {
      drop('of a road that runs on past the junction');
    } else if (from.length < froms.length || to.length < tos.length) {
      drop('between roads that no car may take');
    } else {
      for (const f of from)
        for (const t of to) restrictions.push({ kind: RestrictionKind[kind], from: f, via, to: t });
    }
  }
  return { restrictions, leftOut };
}

/**
 * Forbids to pass the given nodes where nothing but one road runs through them. The road is not cut apart: a car that
 * gets through all the same is still followed on the map.
 */
export function closedNodes({ edges }: RoadNetwork, closed: ReadonlySet<number>): TurnRestriction[] {
  const ends = new Map<number, number[]>(Array.from(closed, node => [node, []]));
  edges.forEach(({ from, to }, e) => {
    ends.get(from)?.push(e);
    ends.get(to)?.push(e);
  });
  return Array.from(ends)
    .filter(([, meeting]) => meeting.length === 2)
    .flatMap(([via, [a, b]]) => [
      { kind: RestrictionKind.no, from: a, via, to: b },
      { kind: RestrictionKind.no, from: b, via, to: a },
    ]);
}
