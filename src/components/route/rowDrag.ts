import { type Observable, observable } from '../../platform/observable';
import { dropPlace, type RowPlaces, rowPitch } from './stopOrder';

export interface DraggedRow {
  key: string;
  from: number;
  /** Where it would land now. */
  to: number;
  /** The rows in between make room by so much. */
  pitch: number;
}

export interface DragList {
  keys(): readonly string[];
  /** Measured when a drag begins; rows that aren't drawn yet are missing. */
  places(): RowPlaces;
  move(key: string, steps: number): void;
  onDragging(on: boolean): void;
}

/** A row on its way to another place in its list. */
export class RowDrag {
  readonly row: Observable<DraggedRow | null> = observable<DraggedRow | null>(null);
  /** How far the finger has taken it. */
  readonly offset = observable(0);
  private places: RowPlaces = [];

  constructor(private readonly list: DragList) {}

  begin(from: number): void {
    this.places = this.list.places();
    const pitch = rowPitch(this.places, from);
    if (pitch === null || this.places.includes(undefined)) return;
    this.row.set({ key: this.list.keys()[from], from, to: from, pitch });
    this.list.onDragging(true);
  }

  follow(dy: number): void {
    const row = this.row.get();
    if (!row) return;
    this.offset.set(dy);
    const to = dropPlace(this.places, this.places.length, row.from, dy);
    if (to !== row.to) this.row.set({ ...row, to });
  }

  drop(): void {
    const row = this.row.get();
    this.end();
    if (row && row.to !== row.from) this.list.move(row.key, row.to - row.from);
  }

  /** Leaves everything in its place. */
  end(): void {
    if (!this.row.get()) return;
    this.row.set(null);
    this.offset.set(0);
    this.list.onDragging(false);
  }

  /** How far a row is drawn from its place; the dragged one follows `offset`. */
  shiftOf(i: number): number | 'dragged' {
    const row = this.row.get();
    if (!row) return 0;
    const { from, to, pitch } = row;
    if (i === from) return 'dragged';
    if (from < i && i <= to) return -pitch;
    return to <= i && i < from ? pitch : 0;
  }
}
