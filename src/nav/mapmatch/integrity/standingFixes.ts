import { wrapAngle } from '../../geo/angle';
import { haversineM } from '../../geo/geodesy';
import type { IntegrityConfig } from './config';
import type { Case, Objection } from './evidence';
import type { Felt } from './feltFix';
import type { SeenFix } from './seenFix';

/** Finds fixes that stand at one place while the phone is driven about: an engine alone shakes it, too, but turns no corners. */
export class StandingFixes {
  private from: { fix: SeenFix; felt: Felt } | null = null;
  private hasTurned = false;

  constructor(private readonly config: IntegrityConfig) {}

  against({ seen, felt }: Case): Objection | null {
    if (!felt || !this.areFalse(seen, felt.felt)) return null;
    return {
      verdict: 'shape',
      detail: 'the fixes stand while the phone is driven',
      refutesStream: true,
      mayPass: true,
    };
  }

  private areFalse(fix: SeenFix, felt: Felt): boolean {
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

/** For how long the phone has felt a drive. */
export function shakenS({ drivenS, unknownTurnS }: Felt): number {
  return drivenS - unknownTurnS;
}
