import type { Position } from 'geojson';
import { rad } from '../../src/nav/geo/angle';
import type { TileFeature } from './feature';

/** Side of the squares in which places are ranked, in degrees of latitude: about a kilometre. */
const CELL_DEG = 0.009;

/** Replaces the importance of each place of interest by its rank among its neighbours, from 1. */
export function rankPois(features: TileFeature[]): void {
  const cells = new Map<string, TileFeature[]>();
  for (const feature of features) {
    if (feature.layer !== 'poi' || feature.geometry.type !== 'Point') continue;
    const cell = cellOf(feature.geometry.coordinates);
    const neighbours = cells.get(cell);
    if (neighbours) neighbours.push(feature);
    else cells.set(cell, [feature]);
  }
  for (const neighbours of cells.values()) {
    neighbours.sort((a, b) => sortKey(a) - sortKey(b));
    neighbours.forEach((feature, i) => {
      feature.properties = { ...feature.properties, rank: i + 1 };
    });
  }
}

/** Places without a name come after all others. */
function sortKey({ properties }: TileFeature): number {
  return (properties.rank as number) + (properties.name ? 0 : 1000);
}

function cellOf([lon, lat]: Position): string {
  const row = Math.floor(lat / CELL_DEG);
  const width = CELL_DEG / Math.cos(rad(row * CELL_DEG));
  return `${row} ${Math.floor(lon / width)}`;
}
