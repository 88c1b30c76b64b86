import { type RoadNetwork, writeGraph } from '../maps/graph/writeGraph';
import { LocalFrame } from '../src/nav/geo/frame';
import { COORD_SCALE, Oneway, RoadClass } from '../src/nav/mapmatch/graph/graphFormat';
import { Rng } from '../src/nav/mapmatch/particles/rng';

const LENGTH_M = 80_000;
const STEP_M = 50;
const JUNCTION_M = 2000;
/** From the middle of one carriageway to that of the other. */
const APART_M = 20;

/** The road-graph file of an invented motorway that winds through hills. */
export function inventMotorway(seed: number): Uint8Array {
  const random = new Rng(seed);
  const frame = new LocalFrame({ lat: 49, lon: 30 });
  const bends = [9000, 5200, 3100].map(lengthM => ({ lengthM, phase: 2 * Math.PI * random.uniform() }));
  const network: RoadNetwork = { nodes: [], edges: [], restrictions: [] };
  const units = (e: number, n: number) => {
    const { lat, lon } = frame.toCoordinate(e, n);
    return { lat: Math.round(lat / COORD_SCALE), lon: Math.round(lon / COORD_SCALE) };
  };
  for (const oneway of [Oneway.forward, Oneway.backward]) {
    const asideM = oneway === Oneway.forward ? APART_M / 2 : -APART_M / 2;
    let [e, n] = [-LENGTH_M / 2, 0];
    let line: number[] = [];
    for (let atM = 0; atM <= LENGTH_M; atM += STEP_M) {
      const winding = bends.reduce(
        (sum, { lengthM, phase }) => sum + Math.sin((2 * Math.PI * atM) / lengthM + phase),
        0,
      );
      const headingRad = Math.PI / 2 + 0.45 * winding;
      const place = units(e + asideM * Math.cos(headingRad), n - asideM * Math.sin(headingRad));
      line.push(place.lon, place.lat);
      if (atM % JUNCTION_M === 0) {
        const to = network.nodes.push({ ...place, flags: 0 }) - 1;
        const road = {
          cls: RoadClass.motorway,
          oneway,
          flags: 0,
          maxspeedKph: 0,
          wayId: network.edges.length,
        };
        if (atM > 0) network.edges.push({ from: to - 1, to, ...road, line });
        line = [place.lon, place.lat];
      }
      e += STEP_M * Math.sin(headingRad);
      n += STEP_M * Math.cos(headingRad);
    }
  }
  return writeGraph(network, { osmDate: '2024-05-31' }).bytes;
}
