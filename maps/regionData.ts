import type { CameraRow } from '../src/nav/speed/cameras/camerasFile';
import { findCameras } from './cameras/findCameras';
import { buildNetwork } from './graph/buildNetwork';
import { lineLengthM, writeGraph } from './graph/writeGraph';
import { checkMemory } from './osm/checkMemory';
import { type Extra, NO_EXTRA, readExtra } from './osm/extra';
import type { Box, Extract } from './osm/extract';
import { readExtract } from './osm/readExtract';
import { BuiltUp } from './places/builtUp';
import { Settlements } from './places/settlements';
import { buildSearch } from './search/buildSearch';
import { writeSearch } from './search/writeSearch';

/** Where a region comes from. */
export interface RegionSource {
  /** An OpenStreetMap extract, `.osm.pbf`. */
  extract: string;
  /** A JSON file with what the extract lacks. */
  extra?: string;
  /** The extract's own area without it. */
  box?: Box;
  /** Day of the map data, needed where the extract doesn't tell it. */
  date?: string;
}

/** A region's map data, read and ready to be made into the app's files. */
export interface RegionData {
  extract: Extract;
  extra: Extra;
  box: Box;
  osmDate: string;
  settlements: Settlements;
}

/** A file of the app with what there is to say about it. */
export interface BuiltFile {
  bytes: Uint8Array;
  /** Counts by what was counted. */
  holds: Record<string, number>;
  leftOut: Record<string, number>;
}

export function readRegion(source: RegionSource): RegionData {
  const extra = source.extra ? readExtra(source.extra) : NO_EXTRA;
  const extract = readExtract(source.extract, extra);
  const osmDate = source.date ?? extract.date;
  if (!osmDate) throw new Error(`${source.extract} does not tell the day of its data: add --date YYYY-MM-DD`);
  const box = source.box ?? extract.bounds;
  checkMemory(extract, box);
  return {
    extract,
    extra,
    box,
    osmDate,
    settlements: new Settlements(extract),
  };
}

export function buildGraphFile({ extract, box, osmDate, settlements }: RegionData): BuiltFile {
  const { network, leftOut } = buildNetwork(extract, box, {
    settlements,
    builtUp: new BuiltUp(extract, box),
  });
  const lengthM = network.edges.reduce((sum, { line }) => sum + lineLengthM(line), 0);
  return {
    bytes: writeGraph(network, { osmDate }).bytes,
    holds: {
      'km of roads': Math.round(lengthM / 1000),
      junctions: network.nodes.length,
      'turn restrictions': network.restrictions.length,
    },
    leftOut,
  };
}

export function buildSearchFile({ extract, box, osmDate, settlements }: RegionData): BuiltFile {
  const { content, leftOut } = buildSearch(extract, box, settlements);
  const entries = [
    ...content.settlements,
    ...content.settlements.flatMap(({ children }) => children),
    ...content.elsewhere,
  ];
  const houses = entries.reduce((sum, { houses = [] }) => sum + houses.length, 0);
  return {
    bytes: writeSearch(content, osmDate),
    holds: {
      'names of settlements, streets and places': entries.length,
      houses,
      'places to stop': content.stops.length,
    },
    leftOut,
  };
}

export function camerasOf({ extract, box, extra }: RegionData): CameraRow[] {
  return findCameras(extract, box, extra.cameras);
}
