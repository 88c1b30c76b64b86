import { rad } from '../geo/angle';
import { DEGREE_M, type LatLon } from '../geo/frame';
import type { House } from './results';
import { ADDRESS_NUMBERS, type Entity, type SearchFile } from './searchFile';
import { degreesOf } from './searchFormat';
import type { Range, Settlements } from './settlementLookup';

const MAX_SETTLEMENTS = 8;

export type HouseLabel = Omit<House, 'index'>;

export interface HouseHit {
  /** The street or the settlement that the house belongs to. */
  owner: Entity;
  house: House;
  distanceM: number;
}

/** An address record within the radius of a scan. */
interface Found {
  settlement: Entity;
  index: number;
  distanceM: number;
  lat: number;
  lon: number;
  houseAt: number;
}

/** The house numbers around a point. */
export class Houses {
  /** The same point is often asked for twice: for its settlement and for its address. */
  private last: { at: LatLon; maxM: number; best: HouseHit | null } | null = null;

  constructor(
    private readonly file: SearchFile,
    private readonly settlements: Settlements,
  ) {}

  near(point: LatLon, radiusM: number): HouseLabel[] {
    const settlements = this.settlements.withHousesNear(point, radiusM);
    return Array.from(this.scan(settlements, point, radiusM), ({ houseAt, lat, lon }) => ({
      house: this.file.string(houseAt),
      lat,
      lon,
    }));
  }

  nearest(point: LatLon, maxM: number): HouseHit | null {
    if (!this.last || !isSame(this.last.at, point) || this.last.maxM < maxM) {
      const at = { lat: point.lat, lon: point.lon };
      this.last = { at, maxM, best: this.findNearest(at, maxM) };
    }
    const { best } = this.last;
    return best && best.distanceM <= maxM ? best : null;
  }

  private findNearest(point: LatLon, maxM: number): HouseHit | null {
    let best: HouseHit | null = null;
    for (const found of this.scan(this.settlements.withHousesNear(point, 0), point, maxM)) {
      const { settlement, index, distanceM, lat, lon, houseAt } = found;
      if (best && distanceM >= best.distanceM) continue;
      const owner = ownsAddress(settlement, index) ? settlement : this.ownerOf(settlement, index);
      if (owner) best = { owner, house: { index, house: this.file.string(houseAt), lat, lon }, distanceM };
    }
    return best;
  }

  /** The houses within a radius, on a flat earth. */
  private *scan(settlements: number[], point: LatLon, radiusM: number): Generator<Found> {
    const lonM = DEGREE_M * Math.cos(rad(point.lat));
    const southE6 = (point.lat - radiusM / DEGREE_M) * 1e6 - 1;
    const northE6 = (point.lat + radiusM / DEGREE_M) * 1e6 + 1;
    for (const id of settlements.slice(0, MAX_SETTLEMENTS)) {
      const settlement = this.file.entity(id);
      for (const { from, to } of this.addressRuns(settlement)) {
        for (const { first, records } of this.file.addressBlocks(from, to)) {
          for (let at = 0; at < records.length; at += ADDRESS_NUMBERS) {
            if (records[at + 1] < southE6 || records[at + 1] > northE6) continue;
            const lat = degreesOf(records[at + 1]);
            const lon = degreesOf(records[at + 2]);
            const distanceM = Math.hypot((lon - point.lon) * lonM, (lat - point.lat) * DEGREE_M);
            if (distanceM > radiusM) continue;
            const index = first + at / ADDRESS_NUMBERS;
            yield { settlement, index, distanceM, lat, lon, houseAt: records[at] >>> 0 };
          }
        }
      }
    }
  }

  /** A settlement's own houses, and those of its children. */
  private addressRuns({ addr, naddr, child, nchild }: Entity): Range[] {
    const own = { from: addr, to: addr + naddr };
    if (nchild === 0) return [own];
    const last = this.file.entity(child + nchild - 1);
    return [own, { from: this.file.entity(child).addr, to: last.addr + last.naddr }];
  }

  /** The child that an address of a settlement's children belongs to. */
  private ownerOf({ child, nchild }: Entity, address: number): Entity | null {
    let low = child;
    let high = child + nchild;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.file.entity(middle).addr <= address) low = middle + 1;
      else high = middle;
    }
    // A child without houses is filed at the same address as the next one that has some.
    for (let id = low - 1; id >= child; id--) {
      const entity = this.file.entity(id);
      if (entity.naddr > 0) return ownsAddress(entity, address) ? entity : null;
    }
    return null;
  }
}

function ownsAddress({ addr, naddr }: Entity, address: number): boolean {
  return address >= addr && address < addr + naddr;
}

function isSame(a: LatLon, b: LatLon): boolean {
  return a.lat === b.lat && a.lon === b.lon;
}
