import { LocalFrame } from '../../nav/geo/frame';
import type { ByteSource } from '../../nav/mapmatch/graph/byteSource';
import { TiledRoadGraph } from '../../nav/mapmatch/graph/roadGraph';
import type { Unsubscribe, Uri } from '../../platform/errors';
import * as files from '../../platform/files';
import { type ActiveFile, activeGraphFile } from './activeFiles';
import { installedRegion } from './installedMaps';
import { getMapPacks, subscribeMapPacks } from './mapPackStore';

/** An open road graph of the active region. */
export interface RoadGraphEntry {
  /** Names one release of one region's graph. */
  key: string;
  region: string;
  graph: TiledRoadGraph;
  /** Ends the graph's access to its file. */
  close(): void;
}

/** With what another runtime needs to open the same graph with the same local coordinates. */
export interface SharedRoadGraph extends RoadGraphEntry {
  file: { path: string; centre: { lat: number; lon: number } };
}

/** Opens a file for random access. It keeps answering when the file is replaced. */
export function fileHandleByteSource(file: Uri): ByteSource {
  const handle = files.openRead(file);
  return {
    size: handle.size,
    read(offset, length) {
      const bytes = handle.read(offset, length);
      if (bytes.length < length) throw new Error(`short read at ${offset}: ${bytes.length} of ${length}`);
      return bytes;
    },
    close: () => handle.close(),
  };
}

let shared: SharedRoadGraph | null = null;
/** Not tried again until another release or region is active. */
let failedKey: string | null = null;

/** One open graph for all who follow the active region. It belongs to nobody: never close it. */
export const activeRoadGraph = {
  current(): SharedRoadGraph | null {
    const active = activeGraphFile(getMapPacks().installed);
    const key = active && keyOf(active);
    if (shared && shared.key === key) return shared;
    shared?.close();
    shared = null;
    if (!active || key === failedKey) return null;
    shared = open(active);
    failedKey = shared ? null : key;
    return shared;
  },
  /** After each report `current` may give another graph. */
  subscribe: (listener: () => void): Unsubscribe => subscribeMapPacks(listener),
};

/** A graph with a tile cache of its own, which the caller closes. */
export function openActiveRoadGraph(cacheTiles: number): RoadGraphEntry | null {
  const active = activeGraphFile(getMapPacks().installed);
  return active && open(active, cacheTiles);
}

function open(active: ActiveFile, cacheTiles?: number): SharedRoadGraph | null {
  const { region, file } = active;
  let source: ByteSource | null = null;
  try {
    source = fileHandleByteSource(file);
    const centre = centreOf(region);
    const graph = new TiledRoadGraph(source, new LocalFrame(centre), { cacheTiles });
    const close = source.close;
    return { key: keyOf(active), region, graph, close, file: { path: files.pathOf(file), centre } };
  } catch (error) {
    source?.close();
    console.warn(`road graph ${region}: ${(error as Error).message}`);
    return null;
  }
}

const keyOf = ({ region, md5 }: ActiveFile) => `${region}:${md5}`;

function centreOf(region: string): { lat: number; lon: number } {
  const [west, south, east, north] = installedRegion(getMapPacks().installed, region)!.bounds;
  return { lat: (south + north) / 2, lon: (west + east) / 2 };
}
