import { type RoadNetwork, writeGraph } from '../maps/graph/writeGraph';
import type { LatLon } from '../src/nav/geo/frame';
import { destinationAtBearing } from '../src/nav/geo/geodesy';
import { EdgeFlag, Oneway, RoadClass } from '../src/nav/mapmatch/graph/graphFormat';
import { RATE_HZ, type TrueMotion } from '../src/nav/mapmatch/sim/motion';

const POINT_EVERY_M = 15;
const JUNCTION_EVERY_M = 300;
const SIDE_M = 250;

/** A road-graph file for a drive whose roads nobody has: its way, side streets now and then, and streets that join most of these. */
export function roadsAlong({ frame, e, n, headingRad, alongM }: TrueMotion): Uint8Array {
  const network: RoadNetwork = { nodes: [], edges: [], restrictions: [] };
  const micro = ({ lat, lon }: LatLon) => [Math.round(1e6 * lon), Math.round(1e6 * lat)];
  const node = (at: LatLon) => {
    const [lon, lat] = micro(at);
    return network.nodes.push({ lon, lat, flags: 0 }) - 1;
  };
  const join = (from: number, to: number, cls: RoadClass, between: LatLon[] = []) => {
    const [start, end] = [from, to].map(id => [network.nodes[id].lon, network.nodes[id].lat]);
    network.edges.push({
      from,
      to,
      cls,
      oneway: Oneway.none,
      flags: EdgeFlag.attributes,
      maxspeedKph: 0,
      wayId: network.edges.length + 1,
      line: [start, ...between.map(micro), end].flat(),
    });
  };

  let last = node(frame.toCoordinate(e[0], n[0]));
  let between: LatLon[] = [];
  let sides: number[] = [];
  let [pointM, junctionM, junctions] = [POINT_EVERY_M, JUNCTION_EVERY_M, 0];
  for (let i = 0; i < e.length; i += RATE_HZ / 10) {
    if (alongM[i] < pointM) continue;
    pointM = alongM[i] + POINT_EVERY_M;
    const here = frame.toCoordinate(e[i], n[i]);
    between.push(here);
    if (alongM[i] < junctionM) continue;
    junctionM = alongM[i] + JUNCTION_EVERY_M;
    const junction = node(here);
    join(last, junction, RoadClass.primary, between.slice(0, -1));
    const ends = [1, -1].map(side =>
      node(destinationAtBearing(here, headingRad[i] + (side * Math.PI) / 2, SIDE_M)),
    );
    for (const end of ends) join(junction, end, RoadClass.residential);
    if (++junctions % 3 > 0)
      for (const [k, side] of sides.entries()) join(side, ends[k], RoadClass.residential);
    [last, between, sides] = [junction, [], ends];
  }
  if (between.length > 1) join(last, node(between.pop()!), RoadClass.primary, between);
  return writeGraph(network, { osmDate: '2024-05-31' }).bytes;
}
