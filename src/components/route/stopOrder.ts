/** Where a row stands, in points; all rows from one top. */
export interface RowPlace {
  top: number;
  height: number;
}

export type RowPlaces = readonly (RowPlace | undefined)[];

/** By how much the rows around make room for a dragged one. Null: it was never drawn. */
export function rowPitch(rows: RowPlaces, i: number): number | null {
  const [above, row, below] = [rows[i - 1], rows[i], rows[i + 1]];
  if (!row) return null;
  if (below) return below.top - row.top;
  const gap = above ? Math.max(0, row.top - above.top - above.height) : 0;
  return row.height + gap;
}

/** Where a row lands that was dragged so far: it has passed those whose middle its own middle has passed. */
export function dropPlace(rows: RowPlaces, count: number, from: number, dy: number): number {
  const dragged = rows[from];
  if (!dragged) return from;
  const middle = middleOf(dragged) + dy;
  return rows.slice(0, count).filter((row, i) => i !== from && row && middleOf(row) < middle).length;
}

function middleOf({ top, height }: RowPlace): number {
  return top + height / 2;
}
