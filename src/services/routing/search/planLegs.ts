import type { LatLon } from '../../../nav/geo/frame';
import { geometryLength } from '../../../nav/mapmatch/graph/roadGraph';
import type { PlanLeg } from '../routePlan';
import type { RouteEdge } from './routeGraph';

/** Real metres between two places on an edge, which are given in metres of its geometry. */
export function stretchM(edge: RouteEdge, fromM: number, toM: number): number {
  const length = geometryLength(edge);
  return length > 0 ? (Math.abs(toM - fromM) / length) * edge.lengthM : 0;
}

export function legLengthM(edge: RouteEdge, leg: PlanLeg): number {
  return stretchM(edge, leg.fromM, leg.toM);
}

/** The line of a leg, in driving order. */
export function legCoordinates(edge: RouteEdge, { fromM, toM }: PlanLeg): LatLon[] {
  const [low, high] = fromM <= toM ? [fromM, toM] : [toM, fromM];
  const { lonLat, cum } = edge;
  const points = [pointAt(edge, low)];
  for (let i = 0; i < cum.length; i++) {
    if (cum[i] > low && cum[i] < high) points.push({ lat: lonLat[2 * i + 1], lon: lonLat[2 * i] });
  }
  points.push(pointAt(edge, high));
  return fromM <= toM ? points : points.reverse();
}

function pointAt({ lonLat, cum }: RouteEdge, alongM: number): LatLon {
  let i = 0;
  while (i < cum.length - 2 && cum[i + 1] < alongM) i++;
  const next = Math.min(i + 1, cum.length - 1);
  const length = cum[next] - cum[i];
  const t = length > 0 ? Math.min(1, Math.max(0, (alongM - cum[i]) / length)) : 0;
  return {
    lat: lonLat[2 * i + 1] + t * (lonLat[2 * next + 1] - lonLat[2 * i + 1]),
    lon: lonLat[2 * i] + t * (lonLat[2 * next] - lonLat[2 * i]),
  };
}
