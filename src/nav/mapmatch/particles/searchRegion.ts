import { clamp, hypot } from '../../geo/portableMath';
import type { RoadEdge } from '../graph/graphRecords';
import type { Circle, FilterState, RoadSpan, RoadSpans } from './filterState';
import { neutralHistory } from './particleTurns';
import { isAgainstOneway, putOnRoad } from './placing';

/** Until the car is found: where it must be, however it faces. */
export function setSearchRegion(s: FilterState, circle: Circle): void {
  if (s.cloud.isResolved) return;
  s.region = {
    e: circle.e,
    n: circle.n,
    radiusM: Math.max(s.config.initMinRadiusM, circle.radiusM),
    atM: s.car.distanceM,
  };
}

/** Follows the frame's origin, which moved by so much. */
export function shiftSearchRegion(s: FilterState, eastM: number, northM: number): void {
  if (s.region) s.region = { ...s.region, e: s.region.e - eastM, n: s.region.n - northM };
  s.regionSpans = null;
}

/** Throws a few particles anew over the region, which widens by what was driven since it was set. */
export function reinjectInRegion(s: FilterState): void {
  const { region, config, random } = s;
  const { p } = s.cloud;
  if (!region || config.initReinjectShare <= 0) return;
  const radiusM = Math.min(
    config.unknownMaxRadiusM,
    region.radiusM + Math.max(0, s.car.distanceM - region.atM),
  );
  const roads = roadsIn(s, { e: region.e, n: region.n, radiusM });
  if (roads.totalM <= 0) return;
  const count = Math.round(config.initReinjectShare * p.size);
  for (let k = 0; k < count; k++) {
    const i = random.index(p.size);
    placeAlong(s, i, roads, 2 * roads.totalM * random.uniform());
    neutralHistory(s, i);
  }
}

/** All roads in the circle; the last answer serves while the question hardly changes. */
export function roadsIn(s: FilterState, circle: Circle): RoadSpans {
  const known = s.regionSpans;
  if (
    known &&
    hypot(known.circle.e - circle.e, known.circle.n - circle.n) < 1 &&
    Math.abs(known.circle.radiusM - circle.radiusM) < 10
  ) {
    return known;
  }
  const spans = s.graph
    .edgesNear(circle.e, circle.n, circle.radiusM)
    .flatMap(({ edge }) => spansInCircle(edge, circle));
  const starts: number[] = [];
  let totalM = 0;
  for (const span of spans) {
    starts.push(totalM);
    totalM += span.toM - span.fromM;
  }
  s.regionSpans = { circle, spans, starts, totalM };
  return s.regionSpans;
}

function spansInCircle(edge: RoadEdge, { e, n, radiusM }: Circle): RoadSpan[] {
  const { xy, cum } = edge;
  const spans: RoadSpan[] = [];
  let current: RoadSpan | null = null;
  for (let k = 0; k + 1 < cum.length; k++) {
    const length = cum[k + 1] - cum[k];
    if (length <= 0) continue;
    // |A + t·d − C|² = R², solved for t.
    const fe = xy[2 * k] - e;
    const fn = xy[2 * k + 1] - n;
    const de = xy[2 * k + 2] - xy[2 * k];
    const dn = xy[2 * k + 3] - xy[2 * k + 1];
    const a = de * de + dn * dn;
    const b = fe * de + fn * dn;
    const discriminant = b * b - a * (fe * fe + fn * fn - radiusM * radiusM);
    const root = Math.sqrt(Math.max(0, discriminant));
    const t0 = Math.max(0, (-b - root) / a);
    const t1 = Math.min(1, (-b + root) / a);
    if (discriminant <= 0 || t1 <= t0) {
      current = null;
      continue;
    }
    const fromM = cum[k] + t0 * length;
    const toM = cum[k] + t1 * length;
    if (current && Math.abs(current.toM - fromM) <= 1e-6) {
      current.toM = toM;
    } else {
      current = { edge: edge.id, fromM, toM };
      spans.push(current);
    }
  }
  return spans;
}

/**
 * Puts a particle on the spans laid end to end, `cursor` metres along them: once through in the drawn
 * direction, then once more against it. True when it faces against a one-way.
 */
export function placeAlong(s: FilterState, i: number, roads: RoadSpans, cursor: number): boolean {
  const dir = cursor < roads.totalM ? 1 : -1;
  const along = dir === 1 ? cursor : cursor - roads.totalM;
  let k = 0;
  let above = roads.starts.length;
  while (above - k > 1) {
    const middle = (k + above) >> 1;
    if (roads.starts[middle] <= along) k = middle;
    else above = middle;
  }
  const span = roads.spans[k];
  const edge = s.graph.edge(span.edge);
  const offset = clamp(span.fromM + along - roads.starts[k], span.fromM, span.toM);
  putOnRoad(s.cloud.p, i, { edge, dir, offset });
  return isAgainstOneway(edge, dir);
}
