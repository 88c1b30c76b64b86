import { hypot } from '../../geo/portableMath';
import type { DoubtingOffset, NavState } from './navState';

/** A coarse fix up to this radius is narrow: it names a district, not a town. */
const NARROW_M = 450;
const AGREE_M = 150;
/** One offset may differ from the mean by this share of it, or the fixes contradict each other. */
const AGREE_SHARE = 0.5;

export interface Relocation {
  dE: number;
  dN: number;
  sigmaM: number;
}

export function clearDoubt({ doubt }: NavState): void {
  doubt.count = 0;
  doubt.offsets = [];
  doubt.publishedM = null;
}

/**
 * Weighs the word of a coarse fix that lies (dE, dN) from the filter. Once several in a row disagree with the
 * filter the doubt is published; when they are narrow and agree with each other, it says where the car may be
 * instead.
 */
export function noteCoarseFix(
  s: NavState,
  offset: { dE: number; dN: number; hAccM: number },
): Relocation | null {
  const { dE, dN, hAccM } = offset;
  const errorM = hypot(dE, dN);
  const narrow = hAccM <= NARROW_M;
  const reachM = Math.max(hAccM, 3 * Math.min(hAccM, AGREE_M));
  if (errorM <= (narrow ? Math.max(hAccM, AGREE_M) : reachM)) {
    if (narrow) clearDoubt(s);
    return null;
  }
  const { doubt } = s;
  const enough = s.config.coarseDoubtFixes;
  doubt.offsets = [...doubt.offsets, { dE, dN, reachM, narrow }].slice(-enough);
  doubt.count += 1;
  if (doubt.count < enough) return null;
  doubt.publishedM = errorM;
  return agreement(doubt.offsets);
}

function agreement(offsets: readonly DoubtingOffset[]): Relocation | null {
  if (!offsets.every(o => o.narrow)) return null;
  const dE = offsets.reduce((sum, o) => sum + o.dE, 0) / offsets.length;
  const dN = offsets.reduce((sum, o) => sum + o.dN, 0) / offsets.length;
  const allowedM = AGREE_SHARE * hypot(dE, dN);
  if (offsets.some(o => hypot(o.dE - dE, o.dN - dN) > allowedM)) return null;
  return { dE, dN, sigmaM: Math.max(...offsets.map(o => o.reachM)) / 2 };
}
