import type { LatLon } from '../src/nav/geo/frame';
import { EdgeFlag, Oneway, RoadClass } from '../src/nav/mapmatch/graph/graphFormat';
import type { NearestPoint } from '../src/nav/mapmatch/graph/graphRecords';
import type { TiledRoadGraph } from '../src/nav/mapmatch/graph/roadGraph';
import type { Rng } from '../src/nav/mapmatch/particles/rng';
import type { RouteStep } from '../src/nav/mapmatch/sim/route';
import type { RouteEdge } from '../src/services/routing/search/routeGraph';

const NO_ADDRESS = EdgeFlag.minorService | EdgeFlag.noThrough;

/** The streets of a city from which one gets everywhere and back: out of others a car might never come again. */
export class CommonStreets {
  private readonly ways: ReadonlySet<string>;

  constructor(readonly graph: TiledRoadGraph) {
    const middle = graph.edgesNear(0, 0, 500).find(({ edge }) => edge.cls <= RoadClass.secondary)!.edge;
    const start = { edge: middle.id, dir: middle.oneway === Oneway.backward ? -1 : 1 } as const;
    const into = new Map<string, RouteStep[]>();
    spread(start, from => {
      const exits = graph.exits(from.edge, from.dir);
      const open = exits.filter(exit => !exit.uTurn && !exit.againstOneway && !exit.restricted);
      for (const exit of open) into.set(keyOf(exit), [...(into.get(keyOf(exit)) ?? []), from]);
      return open;
    });
    this.ways = spread(start, to => into.get(keyOf(to)) ?? []);
  }

  has(way: RouteStep): boolean {
    const { cls, flags } = this.graph.edge(way.edge);
    return cls <= RoadClass.residential && !(flags & EdgeFlag.private) && this.ways.has(keyOf(way));
  }

  /** A random place on such a street. */
  near(middle: LatLon, withinM: number, random: Rng): NearestPoint<RouteEdge> {
    const { graph } = this;
    const [e, n] = graph.frame.toEnu(middle);
    const offset = () => 2 * withinM * (random.uniform() - 0.5);
    for (;;) {
      const [road] = graph.edgesNear(e + offset(), n + offset(), 200);
      if (road && !(road.edge.flags & NO_ADDRESS) && this.isCommon(road.edge)) return road;
    }
  }

  private isCommon({ id, oneway }: RouteEdge): boolean {
    const isOpen = (dir: 1 | -1) => this.has({ edge: id, dir });
    return (oneway === Oneway.backward || isOpen(1)) && (oneway === Oneway.forward || isOpen(-1));
  }
}

function spread(start: RouteStep, next: (from: RouteStep) => readonly RouteStep[]): Set<string> {
  const seen = new Set<string>();
  for (const todo = [start]; todo.length > 0; ) {
    const way = todo.pop()!;
    if (seen.has(keyOf(way))) continue;
    seen.add(keyOf(way));
    todo.push(...next(way));
  }
  return seen;
}

function keyOf({ edge, dir }: RouteStep): string {
  return `${edge}/${dir}`;
}
