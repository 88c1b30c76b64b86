import { clamp } from '../../src/nav/geo/portableMath';
import { type Area, relationArea, wayArea } from '../osm/areas';
import type { Box, Extract, Position } from '../osm/extract';

/** About 100 m: a road among houses passes one in nearly every cell. */
const CELL_DEG = 0.001;

const BUILT_UP_LAND = new Set(['residential', 'commercial', 'retail', 'industrial']);

/** Where houses stand, as a coarse grid over the region. */
export class BuiltUp {
  private readonly columns: number;
  private readonly rows: number;
  private readonly cells: Uint8Array;

  constructor(
    extract: Extract,
    private readonly box: Box,
  ) {
    const [west, south, east, north] = box;
    this.columns = Math.ceil((east - west) / CELL_DEG) + 1;
    this.rows = Math.ceil((north - south) / CELL_DEG) + 1;
    this.cells = new Uint8Array(this.columns * this.rows);

    const { ways, relations } = extract;
    for (let w = 0; w < ways.count; w++) {
      if (ways.tag(w, 'building')) this.markAround(ways.line(w)[0]);
      else if (BUILT_UP_LAND.has(ways.tag(w, 'landuse') ?? '')) this.fill(wayArea(extract, w));
    }
    for (let r = 0; r < relations.count; r++) {
      if (BUILT_UP_LAND.has(relations.tag(r, 'landuse') ?? '')) this.fill(relationArea(extract, r));
    }
  }

  /** Whether at least half of a line of microdegrees runs among houses. */
  along(line: readonly number[]): boolean {
    let [inside, all] = [0, 0];
    for (let i = 2; i < line.length; i += 2) {
      const [dLon, dLat] = [line[i] - line[i - 2], line[i + 1] - line[i - 1]];
      const steps = Math.ceil(Math.max(Math.abs(dLon), Math.abs(dLat)) / (CELL_DEG * 1e6)) || 1;
      const stepLength = Math.hypot(dLon, dLat) / steps;
      for (let s = 0.5; s < steps; s++) {
        const isIn = this.at(
          (line[i - 2] + (dLon * s) / steps) / 1e6,
          (line[i - 1] + (dLat * s) / steps) / 1e6,
        );
        inside += isIn ? stepLength : 0;
        all += stepLength;
      }
    }
    return all > 0 && inside >= all / 2;
  }

  private at(lon: number, lat: number): boolean {
    const [column, row] = [this.column(lon), this.row(lat)];
    return column >= 0 && column < this.columns && this.cells[row * this.columns + column] === 1;
  }

  private column(lon: number): number {
    return Math.floor((lon - this.box[0]) / CELL_DEG);
  }

  private row(lat: number): number {
    return Math.floor((lat - this.box[1]) / CELL_DEG);
  }

  private mark(row: number, from: number, to: number): void {
    if (row < 0 || row >= this.rows) return;
    const start = row * this.columns;
    this.cells.fill(1, start + clamp(from, 0, this.columns), start + clamp(to + 1, 0, this.columns));
  }

  private markAround(point: Position | undefined): void {
    if (!point) return;
    const [column, row] = [this.column(point[0]), this.row(point[1])];
    for (let r = row - 1; r <= row + 1; r++) this.mark(r, column - 1, column + 1);
  }

  /** Marks the cells whose middle row lies inside the area: between every odd border crossed and the next. */
  private fill(area: Area | null): void {
    const rings = area?.flat() ?? [];
    const lats = rings.flatMap(ring => ring.map(([, lat]) => lat));
    const lastRow = Math.min(this.row(Math.max(...lats)), this.rows - 1);
    for (let row = Math.max(this.row(Math.min(...lats)), 0); row <= lastRow; row++) {
      const lat = this.box[1] + (row + 0.5) * CELL_DEG;
      const crossings = rings.flatMap(ring => crossingsAt(ring, lat)).sort((a, b) => a - b);
      for (let i = 0; i + 1 < crossings.length; i += 2) {
        this.mark(row, this.column(crossings[i]), this.column(crossings[i + 1]));
      }
    }
  }
}

function crossingsAt(ring: Position[], lat: number): number[] {
  const lons: number[] = [];
  for (let i = 1; i < ring.length; i++) {
    const [[lonA, latA], [lonB, latB]] = [ring[i - 1], ring[i]];
    if (latA > lat !== latB > lat) lons.push(lonA + ((lonB - lonA) * (lat - latA)) / (latB - latA));
  }
  return lons;
}
