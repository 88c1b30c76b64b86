import type { LatLon } from '../geo/frame';
import type { LabelledEntrance } from './entrances';

/** Anything that a driver can pick as a destination. Two places of the same id are the same place everywhere. */
export interface Place extends LatLon {
  id: string;
  title: string;
  detail: string | null;
  /** Absent when there are none. */
  entrances?: LabelledEntrance[];
}

/**
 * Makes an id from a key of the search file. Such a key is a record's number, which stands for something else in
 * the file of another region or of a later map: only together with the point does it name one place for good.
 */
export function lastingId(key: string, point: LatLon): string {
  return `${key}@${pointText(point)}`;
}

/** Latitude and longitude with six decimals, which is a tenth of a metre. */
export function pointText({ lat, lon }: LatLon, separator = ','): string {
  return `${lat.toFixed(6)}${separator}${lon.toFixed(6)}`;
}
