/** A block of CAN ids: all whose top `bits` bits equal `prefix`. With 0 bits it holds every id. */
export interface IdSlice {
  prefix: number;
  bits: number;
}

/** 11-bit or 29-bit ids. */
export type IdBits = 11 | 29;

/** The pattern and mask that let exactly the ids of the slice through. */
export function sliceFilter(slice: IdSlice, idBits: IdBits): { id: number; mask: number } {
  const unit = 2 ** (idBits - slice.bits);
  return { id: slice.prefix * unit, mask: (2 ** slice.bits - 1) * unit };
}

export function inSlice(id: number, slice: IdSlice, idBits: IdBits): boolean {
  return Math.floor(id / 2 ** (idBits - slice.bits)) === slice.prefix;
}
