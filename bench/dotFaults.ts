/** The judge of everyday drives: what a driver should not see. */
import { speaksFromM } from '../src/services/position/dotReach';
import type { ShownPosition } from '../src/services/position/shownPosition';

/** One with the app in front. */
export interface Second {
  atS: number;
  /** For so long the app has heard true satellites. */
  clearS: number;
  /** Driven since then while the app was not in front or the adapter silent; unknown if it never heard any. */
  untoldM?: number;
  /** It is right where the car is, and also where the phone is. */
  dot: (ShownPosition & { errorM: number }) | null;
  kph: number;
  /** The state of its link, or "none". */
  adapter: string;
  notes: string[];
}

/** Satellites may take some seconds to be believed. */
export const DOT_FAULTS = {
  'claims too much': ({ dot }) => dot !== null && dot.errorM > Math.max(30, 3 * dot.accuracyM),
  /** It may be off by as much as the car drove untold. */
  'is at a false place, claiming to be right': ({ dot, untoldM = 0, adapter }) =>
    tellsOfCar(adapter) && dot !== null && dot.errorM > untoldM + Math.max(30, 3 * dot.accuracyM),
  'jumps away from the car': ({ atS, dot }, before) =>
    !!dot && !!before?.dot && before.atS === atS - 1 && dot.errorM > before.dot.errorM + 40,
  'is wrong under good satellites': ({ clearS, dot }) => clearS > 15 && dot !== null && dot.errorM > 40,
  'refuses true satellites': ({ clearS, dot }) => clearS > 15 && dot?.trust === 'UNTRUSTED',
  /** Not before the second second in which it can: the app may still look for it. */
  'is missing though the place can be known': (now, before) =>
    now.dot === null && canKnowPlace(now) && before?.atS === now.atS - 1 && canKnowPlace(before),
  'is right, and in doubt under good satellites': ({ clearS, dot }) =>
    clearS > 15 && isNeedlesslyInDoubt(dot),
  'is right, and in doubt in a jam': now =>
    now.clearS === 0 && canKnowPlace(now) && isNeedlesslyInDoubt(now.dot),
  'asks needlessly': ({ clearS, dot }) => clearS > 15 && dot?.poseQuestion !== undefined,
  /** Where the place can be known all the while. */
  'is lost or in doubt': ({ dot }) => dot === null || dot.errorM > 40 || dot.accuracyM > 100,
} satisfies Record<string, (now: Second, before?: Second) => boolean>;

export type DotFault = keyof typeof DOT_FAULTS;

/** Whoever has an adapter that answers is in the car. */
export function tellsOfCar(adapter: string): boolean {
  return adapter === 'polling' || adapter === 'none';
}

/** The car has hardly been driven untold. */
function canKnowPlace({ untoldM, adapter }: Second): boolean {
  return tellsOfCar(adapter) && untoldM !== undefined && untoldM < 20;
}

/** The guidance falls silent from there on. */
function isNeedlesslyInDoubt(dot: Second['dot']): boolean {
  return dot !== null && speaksFromM(dot) > 0 && dot.accuracyM > 3 * dot.errorM;
}

/** The seconds with such a fault. */
export function secondsWith(fault: DotFault, seconds: readonly Second[]): Second[] {
  return seconds.filter((now, i) => DOT_FAULTS[fault](now, seconds[i - 1]));
}
