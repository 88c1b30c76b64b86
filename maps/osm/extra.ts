import { readFileSync } from 'node:fs';

type Tags = Record<string, string>;

/** What a small JSON file adds to an extract that lacks it. */
export interface Extra {
  /** New nodes, such as a city whose centre lies outside the extract. */
  places: { lon: number; lat: number; tags: Tags }[];
  /** Tags set on elements that the extract has, by OpenStreetMap id. */
  nodes: Record<string, Tags>;
  ways: Record<string, Tags>;
  cameras: ExtraCamera[];
}

export interface ExtraCamera {
  lon: number;
  lat: number;
  /** Heading in degrees of the traffic that it watches; both ways without one. */
  bearing?: number;
  limitKph?: number;
  /** Whether it stands on a published list, as it does unless this is false. */
  listed?: boolean;
  /** For trying out the app: there is no such camera. */
  madeUp?: boolean;
}

export const NO_EXTRA: Extra = { places: [], nodes: {}, ways: {}, cameras: [] };

export function readExtra(file: string): Extra {
  try {
    return { ...NO_EXTRA, ...JSON.parse(readFileSync(file, 'utf8')) };
  } catch (error) {
    throw new Error(`${file} cannot be read: ${(error as Error).message}`);
  }
}
