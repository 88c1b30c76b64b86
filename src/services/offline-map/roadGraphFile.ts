import { type LatLon, LocalFrame } from '../../nav/geo/frame';
import type { ByteSource } from '../../nav/mapmatch/graph/byteSource';
import type { OpenRoads } from '../../nav/mapmatch/graph/openRoads';
import { TiledRoadGraph } from '../../nav/mapmatch/graph/roadGraph';
import type { RoadGraphFile } from '../../nav/mapmatch/host/navigatorHost';
import type { Unsubscribe } from '../../platform/emitter';
import type { Uri } from '../../platform/files';
import * as files from '../../platform/files';
import { type ActiveFile, activeGraphFile, activeGraphKey } from './activeFiles';
import type { BrokenFiles } from './brokenFiles';
import { HeldRelease } from './heldRelease';
import { type InstalledMaps, type InstalledRegion, installedRegion } from './installedMaps';
import type { MapPackStore } from './mapPackStore';

/** The active region's, with what another runtime needs to open the same graph with the same local coordinates. */
export interface SharedRoadGraph extends OpenRoads {
  region: string;
  file: RoadGraphFile;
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

/** The road graph of the active region, for all who follow it. */
export class ActiveRoadGraph {
  private readonly held = new HeldRelease<SharedRoadGraph>(({ close }) => close());

  constructor(
    private readonly packs: MapPackStore,
    private readonly broken: BrokenFiles,
  ) {}

  /** One open graph, which belongs to nobody: never close it. */
  readonly current = (): SharedRoadGraph | null => {
    const { installed } = this.packs.getMapPacks();
    return this.held.of(activeGraphFile(installed), active => {
      const open = openGraph(active, installed);
      if (!open) this.broken.lookAt(active);
      return open;
    });
  };

  /** The key of the graph to be had now. Cheap: whoever holds a graph may ask at any time whether it is still that one. */
  readonly currentKey = (): string | null => activeGraphKey(this.packs.getMapPacks().installed);

  /** After each report `current` may give another graph. */
  readonly subscribe = (listener: () => void): Unsubscribe => this.packs.subscribeMapPacks(listener);

  /** For those who could not read the roads: a file that is damaged further on can be opened all the same. */
  readonly doubt = (): void => {
    const active = activeGraphFile(this.packs.getMapPacks().installed);
    if (active) this.broken.lookAt(active);
  };

  /** A graph with a tile cache of its own, which the caller closes. */
  readonly openActiveRoadGraph = (cacheTiles: number): OpenRoads | null => {
    const { installed } = this.packs.getMapPacks();
    const active = activeGraphFile(installed);
    return active && openGraph(active, installed, cacheTiles);
  };
}

function openGraph(
  active: ActiveFile,
  installed: InstalledMaps,
  cacheTiles?: number,
): SharedRoadGraph | null {
  const { key, region, file } = active;
  let source: ByteSource | null = null;
  try {
    source = fileHandleByteSource(file);
    const centre = centreOf(installedRegion(installed, region)!);
    const graph = new TiledRoadGraph(source, new LocalFrame(centre), { cacheTiles });
    const close = source.close;
    return { key, region, graph, close, file: { path: files.pathOf(file), centre } };
  } catch (error) {
    source?.close();
    console.warn(`road graph ${region}: ${(error as Error).message}`);
    return null;
  }
}

function centreOf({ bounds: [west, south, east, north] }: InstalledRegion): LatLon {
  return { lat: (south + north) / 2, lon: (west + east) / 2 };
}
