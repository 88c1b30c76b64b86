import type { PositionShare } from './positionShare';

export type { PositionShare, SharedFix, ShareSetup } from './positionShare';

export let positionShare: PositionShare | null = null;

export const fake = {
  set(module: PositionShare | null): void {
    positionShare = module;
  },
};
