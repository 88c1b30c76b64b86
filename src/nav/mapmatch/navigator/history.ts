import { wrapAngle } from '../../geo/angle';
import { RowQueue } from '../rowQueue';

/** Where something was at some time; `psi` clockwise from north. */
export interface Motion {
  e: number;
  n: number;
  psi: number;
  speed: number;
}

const T = 0;
const E = 1;
const N = 2;
const PSI = 3;
const SPEED = 4;
const COLUMNS = 5;

/** Longer than any fix is late. */
const SPAN_US = 3_000_000;

/** The last three seconds of a motion, to compare a late fix with the time that it describes. */
export class History {
  private rows = new RowQueue(COLUMNS);
  /** Added to every row when it is read: corrections come too often to go through them all. */
  private readonly added: Motion = { e: 0, n: 0, psi: 0, speed: 0 };

  /** Notes the motion at a time; what was noted of that time before has been corrected since. */
  push(tUs: number, e: number, n: number, psi: number, speed: number): void {
    const { rows, added } = this;
    if (rows.length === 0 || rows.get(rows.length - 1, T) !== tUs) rows.append();
    const last = rows.length - 1;
    rows.set(last, T, tUs);
    rows.set(last, E, e - added.e);
    rows.set(last, N, n - added.n);
    rows.set(last, PSI, psi - added.psi);
    rows.set(last, SPEED, speed - added.speed);
    // One row at or before the start of the span stays, so that every time in it lies between two rows.
    while (rows.length > 2 && rows.get(1, T) < tUs - SPAN_US) rows.dropFirst();
  }

  /** The motion at a time, or at the nearest one known; null while empty. */
  at(tUs: number): Motion | null {
    const { rows } = this;
    const last = rows.length - 1;
    if (last < 0) return null;
    if (tUs <= rows.get(0, T)) return this.between(0, 0, 0);
    if (tUs >= rows.get(last, T)) return this.between(last, last, 0);
    let before = 0;
    let after = last;
    while (after - before > 1) {
      const middle = (before + after) >> 1;
      if (rows.get(middle, T) <= tUs) before = middle;
      else after = middle;
    }
    const spanUs = rows.get(after, T) - rows.get(before, T);
    return this.between(before, after, spanUs === 0 ? 1 : (tUs - rows.get(before, T)) / spanUs);
  }

  /** Adds to the motion at all times. */
  add({ e, n, psi, speed }: Motion): void {
    const { added } = this;
    added.e += e;
    added.n += n;
    added.psi += psi;
    added.speed += speed;
  }

  copy(): History {
    const copy = new History();
    copy.add(this.added);
    const { rows } = this;
    for (let row = 0; row < rows.length; row++) {
      copy.rows.append();
      for (let column = 0; column < COLUMNS; column++) copy.rows.set(row, column, rows.get(row, column));
    }
    return copy;
  }

  private between(a: number, b: number, f: number): Motion {
    const { rows, added } = this;
    const mix = (column: number) => rows.get(a, column) + f * (rows.get(b, column) - rows.get(a, column));
    const turn = wrapAngle(rows.get(b, PSI) - rows.get(a, PSI));
    return {
      e: mix(E) + added.e,
      n: mix(N) + added.n,
      psi: rows.get(a, PSI) + f * turn + added.psi,
      speed: mix(SPEED) + added.speed,
    };
  }
}
