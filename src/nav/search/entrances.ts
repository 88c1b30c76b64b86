import { once } from './answerCache';
import type { SearchFile } from './searchFile';
import { degreesOf, ENTRANCE_BYTES } from './searchFormat';

export interface EntrancePoint {
  /** The label beside the door, if it has one. */
  ref: string | null;
  lat: number;
  lon: number;
}

export interface LabelledEntrance extends EntrancePoint {
  ref: string;
}

/** The doors of the buildings, sorted by the address that they belong to. */
export class Entrances {
  private readonly table = once(() => readTable(this.file));

  constructor(private readonly file: SearchFile) {}

  /** The entrances of an address, with and without label. */
  of(address: number): EntrancePoint[] {
    const { addresses } = this.table();
    let low = 0;
    let high = addresses.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (addresses[middle] < address) low = middle + 1;
      else high = middle;
    }
    const found: EntrancePoint[] = [];
    for (let row = low; addresses[row] === address; row++) found.push(this.at(row));
    return found;
  }

  labelledOf(address: number): LabelledEntrance[] {
    return this.of(address).flatMap(({ ref, lat, lon }) => (ref === null ? [] : { ref, lat, lon }));
  }

  /** The entrances inside a box in degrees, edges included. */
  within(west: number, south: number, east: number, north: number): EntrancePoint[] {
    const { lats, lons } = this.table();
    const found: EntrancePoint[] = [];
    for (let row = 0; row < lats.length; row++) {
      const lat = degreesOf(lats[row]);
      const lon = degreesOf(lons[row]);
      if (lat >= south && lat <= north && lon >= west && lon <= east) found.push(this.at(row));
    }
    return found;
  }

  private at(row: number): EntrancePoint {
    const { refs, lats, lons } = this.table();
    return { ref: this.file.text(refs[row]), lat: degreesOf(lats[row]), lon: degreesOf(lons[row]) };
  }
}

function readTable(file: SearchFile) {
  const { at, count } = file.entranceSection ?? { at: 0, count: 0 };
  const table = {
    addresses: new Uint32Array(count),
    refs: new Uint32Array(count),
    lats: new Int32Array(count),
    lons: new Int32Array(count),
  };
  const view = file.view(at, count * ENTRANCE_BYTES);
  for (let row = 0; row < count; row++) {
    const start = row * ENTRANCE_BYTES;
    table.addresses[row] = view.getUint32(start, true);
    table.refs[row] = view.getUint32(start + 4, true);
    table.lats[row] = view.getInt32(start + 8, true);
    table.lons[row] = view.getInt32(start + 12, true);
  }
  return table;
}
