import type { LatLon } from '../../nav/geo/frame';
import { haversineM } from '../../nav/geo/geodesy';
import type { RoutePlan } from './routePlan';

/**
 * The drawn line of a plan with the metres along it.
 *
 * A plan counts its own metres by the lengths that the road graph stores. They differ a little from those of the
 * line, so distances along the plan are converted: line metres = plan metres × `scale`.
 */
export class MeasuredLine {
  readonly points: readonly LatLon[];
  /** Line metres at each point. */
  readonly cum: Float64Array;
  readonly scale: number;

  constructor({ coordinates, lengthM }: Pick<RoutePlan, 'coordinates' | 'lengthM'>) {
    this.points = coordinates;
    this.cum = new Float64Array(coordinates.length);
    for (let i = 1; i < coordinates.length; i++) {
      this.cum[i] = this.cum[i - 1] + haversineM(coordinates[i - 1], coordinates[i]);
    }
    this.scale = this.lengthM > 0 && lengthM > 0 ? this.lengthM / lengthM : 1;
  }

  /** Length of the line in its own metres. */
  get lengthM(): number {
    return this.cum.at(-1) ?? 0;
  }

  /** The last point at or before a distance in line metres; the first one for a distance before the line. */
  indexAt(lineM: number): number {
    let low = 0;
    let high = this.cum.length;
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (this.cum[middle] <= lineM) low = middle;
      else high = middle;
    }
    return low;
  }

  pointAt(lineM: number): LatLon {
    const i = this.indexAt(lineM);
    const [a, b = a] = this.points.slice(i, i + 2);
    const lengthM = this.cum[i + 1] - this.cum[i];
    const share = lengthM > 0 ? Math.min(1, Math.max(0, (lineM - this.cum[i]) / lengthM)) : 0;
    return { lat: a.lat + share * (b.lat - a.lat), lon: a.lon + share * (b.lon - a.lon) };
  }
}
