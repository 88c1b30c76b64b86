import { haversineM } from '../../geo/geodesy';
import type { IntegrityConfig } from './config';
import type { SeenFix } from './seenFix';

/** What a phone felt in a car that tells nothing, in seconds since it began. */
export interface Felt {
  /** Shaken as on a road, or unseen while the phone slept. */
  drivenS: number;
  /** Nobody knew how the phone turned. */
  unknownTurnS: number;
}

/** Finds fixes that stand at one place while the phone is driven about. */
export class StandingFixes {
  private from: { fix: SeenFix; shakenS: number } | null = null;

  constructor(private readonly config: IntegrityConfig) {}

  areFalse(fix: SeenFix, { drivenS, unknownTurnS }: Felt): boolean {
    const { stoodM, drivenWhileStoodS } = this.config;
    const shakenS = drivenS - unknownTurnS;
    const { from } = this;
    if (from?.fix.segment === fix.segment && haversineM(from.fix, fix) <= stoodM) {
      return shakenS - from.shakenS >= drivenWhileStoodS;
    }
    this.from = { fix, shakenS };
    return false;
  }
}
