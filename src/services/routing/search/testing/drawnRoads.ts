import { type DrawnOptions, drawnGraph } from '../../../../../maps/graph/drawn';
import { type LatLon, LocalFrame } from '../../../../nav/geo/frame';
import { memorySource } from '../../../../nav/mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../../../../nav/mapmatch/graph/roadGraph';
import type { RoutePlan } from '../../routePlan';
import { planRoute, type RouteSearchOptions } from '../routeSearch';
import type { RouteStart } from '../snapping';

/** Roads drawn as text, to plan routes on. Places are named "A", a junction, or "AB", the middle of a road. */
export function drawnRoads(picture: string, options: DrawnOptions = {}) {
  const drawn = drawnGraph(picture, { metres: 50, ...options });
  const letters = Object.keys(drawn.at);
  const frame = new LocalFrame(drawn.at[letters[0]]);
  const graph = new TiledRoadGraph(memorySource(drawn.bytes), frame);

  const place = (name: string): LatLon => {
    if (name.length === 1) return drawn.at[name];
    const [a, b] = [...name].map(letter => drawn.at[letter]);
    return { lat: (a.lat + b.lat) / 2, lon: (a.lon + b.lon) / 2 };
  };
  /** The junctions that a plan passes, in order. */
  const passed = ({ legs }: RoutePlan): string =>
    legs
      .slice(0, -1)
      .map(({ edge, dir }) => {
        const node = dir === 1 ? graph.edge(edge).to : graph.edge(edge).from;
        return letters.find(letter => drawn.node(letter) === node);
      })
      .join('');
  const plan = (from: RouteStart | string, to: string, search?: RouteSearchOptions): RoutePlan => {
    const start = typeof from === 'string' ? place(from) : from;
    const result = planRoute(graph, frame, start, place(to), search);
    if (result.status === 'failed') throw new Error(`${to}: ${result.reason}`);
    return result.plan;
  };
  return { ...drawn, graph, frame, place, passed, plan };
}
