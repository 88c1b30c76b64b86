import { rad } from '../../src/nav/geo/angle';
import { DEGREE_M } from '../../src/nav/geo/frame';
import { type Area, inArea, middleOf, relationArea, wayArea } from '../osm/areas';
import { distanceM, type Extract, type Position } from '../osm/extract';

/** The kinds of settlement by the `place` tag, largest first. */
export const SETTLEMENT_KINDS = ['city', 'town', 'village', 'hamlet'] as const;
export type SettlementKind = (typeof SETTLEMENT_KINDS)[number];

export interface Settlement {
  kind: SettlementKind;
  tags: Record<string, string>;
  position: Position;
  /** Its area, where the map data has one. */
  area: Area | null;
  /** How far it reaches from its centre: as far as its area, or else by its population. */
  reachM: number;
  population: number;
}

/** All settlements of a map region, with the question which of them a point lies in. */
export class Settlements {
  readonly list: Settlement[];
  private readonly grid = new Map<string, Settlement[]>();

  constructor(extract: Extract) {
    this.list = findSettlements(extract);
    for (const settlement of this.list) {
      const [lon, lat] = settlement.position;
      const dLat = (OUTSKIRTS * settlement.reachM) / DEGREE_M;
      const dLon = dLat / Math.cos(rad(lat));
      for (let row = cell(lat - dLat); row <= cell(lat + dLat); row++) {
        for (let column = cell(lon - dLon); column <= cell(lon + dLon); column++) {
          const key = `${row}/${column}`;
          const there = this.grid.get(key);
          if (there) there.push(settlement);
          else this.grid.set(key, [settlement]);
        }
      }
    }
  }

  /** The settlement that a point lies in. */
  at(point: Position): Settlement | null {
    return this.smallestAreaAt(point) ?? this.nearest(point, 1);
  }

  /** The settlement that an address belongs to, be it a house on the outskirts. */
  nearestTo(point: Position): Settlement | null {
    return this.smallestAreaAt(point) ?? this.nearest(point, OUTSKIRTS);
  }

  private around([lon, lat]: Position): Settlement[] {
    return this.grid.get(`${cell(lat)}/${cell(lon)}`) ?? [];
  }

  private smallestAreaAt(point: Position): Settlement | null {
    const around = this.around(point).filter(({ area }) => area && inArea(point, area));
    return around.sort((a, b) => a.reachM - b.reachM)[0] ?? null;
  }

  /** The nearest settlement for its size, at most `reaches` times its reach away. */
  private nearest(point: Position, reaches: number): Settlement | null {
    let best: Settlement | null = null;
    let bestRatio = reaches;
    for (const settlement of this.around(point)) {
      // A point outside a settlement's known area lies on its outskirts at best.
      if (settlement.area && reaches === 1) continue;
      const ratio = distanceM(point, settlement.position) / settlement.reachM;
      if (ratio <= bestRatio) {
        best = settlement;
        bestRatio = ratio;
      }
    }
    return best;
  }
}

/** Houses up to this many times a settlement's reach from its centre still belong to it. */
const OUTSKIRTS = 2;
const CELL_DEG = 0.05;

/** Reach of settlements whose area and population are unknown. */
const DEFAULT_REACH_M: Record<SettlementKind, number> = {
  city: 8000,
  town: 3000,
  village: 1500,
  hamlet: 700,
};
const PEOPLE_PER_KM2: Record<SettlementKind, number> = { city: 3000, town: 1500, village: 400, hamlet: 200 };

function findSettlements(extract: Extract): Settlement[] {
  const { nodes, ways, relations } = extract;
  const settlements: Settlement[] = [];
  const add = (tags: Record<string, string>, position: Position, area: Area | null) => {
    const kind = tags.place as SettlementKind;
    const population = Number.parseInt((tags.population ?? '').replace(/\D/g, ''), 10) || 0;
    settlements.push({ kind, tags, position, area, population, reachM: 0 });
  };
  for (let n = 0; n < nodes.count; n++) {
    if (isSettlement(nodes.tag(n, 'place')) && nodes.tag(n, 'name'))
      add(nodes.tags(n), nodes.position(n), null);
  }
  const addArea = (tags: Record<string, string>, area: Area | null) => {
    if (!area || !tags.name) return;
    const centre = settlements.find(
      ({ tags: { name }, position }) => name === tags.name && inArea(position, area),
    );
    if (centre) centre.area ??= area;
    else add(tags, middleOf(area.flat(2)), area);
  };
  for (let r = 0; r < relations.count; r++) {
    if (isSettlement(relations.tag(r, 'place'))) addArea(relations.tags(r), relationArea(extract, r));
  }
  for (let w = 0; w < ways.count; w++) {
    if (isSettlement(ways.tag(w, 'place'))) addArea(ways.tags(w), wayArea(extract, w));
  }
  for (const settlement of settlements) settlement.reachM = reachOf(settlement);
  return settlements;
}

function isSettlement(place: string | undefined): boolean {
  return SETTLEMENT_KINDS.includes(place as SettlementKind);
}

function reachOf({ kind, position, area, population }: Settlement): number {
  if (area)
    return Math.max(...area.map(([outer]) => Math.max(...outer.map(point => distanceM(position, point)))));
  if (population > 0) return 1000 * Math.sqrt(population / PEOPLE_PER_KM2[kind] / Math.PI);
  return DEFAULT_REACH_M[kind];
}

function cell(degrees: number): number {
  return Math.floor(degrees / CELL_DEG);
}
