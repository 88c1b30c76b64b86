import { wrapAngle } from '../../geo/angle';
import { haversineM } from '../../geo/geodesy';
import type { IntegrityConfig } from './config';
import type { SeenFix } from './seenFix';

/** What the phone has felt since it began. */
export interface Felt {
  /** Its turn, clockwise from a direction that nobody knows. */
  turnedRad: number;
  /** For how long nobody knew how it turned. */
  unknownTurnS: number;
  /** For how long it was shaken as on a road, or slept. */
  drivenS: number;
}

/** Finds fixes that stand at one place while the phone is driven about: an engine alone shakes it, too, but turns no corners. */
export class StandingFixes {
  private from: { fix: SeenFix; felt: Felt } | null = null;
  private hasTurned = false;

  constructor(private readonly config: IntegrityConfig) {}

  areFalse(fix: SeenFix, felt: Felt): boolean {
    const { stoodM, drivenWhileStoodS, turnedWhileStoodRad } = this.config;
    const { from } = this;
    if (from?.fix.segment !== fix.segment || haversineM(from.fix, fix) > stoodM) {
      this.from = { fix, felt };
      this.hasTurned = false;
      return false;
    }
    this.hasTurned ||= Math.abs(wrapAngle(felt.turnedRad - from.felt.turnedRad)) >= turnedWhileStoodRad;
    return this.hasTurned && shakenS(felt) - shakenS(from.felt) >= drivenWhileStoodS;
  }
}

function shakenS({ drivenS, unknownTurnS }: Felt): number {
  return drivenS - unknownTurnS;
}
