import { wrap } from '../../geo/angle';
import { clamp, exp, log, square } from '../../geo/portableMath';
import type { FilterPrior } from './cloudStarts';
import { Facing } from './facing';
import type { FilterState } from './filterState';
import { checkLostTurn } from './lostTurn';
import { maybeResample } from './resampling';
import { settle } from './unsettled';
import { normalize } from './weights';

export interface FilterFix {
  e: number;
  n: number;
  sigmaM: number;
  /** From Wi-Fi or a cell, not from satellites. */
  coarse: boolean;
  /** How long before now the car was there. */
  lagS: number;
}

/** Weighs the cloud by a fix. False when the fix lies far from every particle: the car was lost. */
export function weighByFix(s: FilterState, fix: FilterFix): boolean {
  const { config } = s;
  const { p } = s.cloud;
  s.fixSpacing.counted(fix.coarse, s.car.distanceM);
  if (!fix.coarse) settle(s);
  const sigma = fix.coarse
    ? fix.sigmaM * config.coarseInflation
    : Math.sqrt(square(fix.sigmaM) + square(config.laneSigmaM));
  const outlier = fix.coarse ? config.coarseOutlier : 0;
  const leadM = s.car.speedMps * fix.lagS;
  const facing = new Facing();
  let nearest = Number.POSITIVE_INFINITY;
  for (let i = 0; i < p.size; i++) {
    facing.turnTo(p.psi[i]);
    const de = p.e[i] - leadM * facing.sin - fix.e;
    const dn = p.n[i] - leadM * facing.cos - fix.n;
    const away = Math.sqrt(de * de + dn * dn);
    if (away < nearest) nearest = away;
    const counted = p.offRoad[i] === 1 ? away : Math.max(0, away - config.laneHalfWidthM);
    const fit = -0.5 * square(counted / sigma);
    p.logw[i] += outlier > 0 ? log(outlier + (1 - outlier) * exp(fit)) : fit;
  }
  if (nearest > config.lostSigmas * sigma + config.laneHalfWidthM) return false;
  normalize(p);
  maybeResample(s);
  s.cloud.changed();
  return true;
}

/** Weighs the cloud by how the roads turned against how the car turned, and by the dead-reckoned pose. */
export function weighByRoad(s: FilterState, prior: FilterPrior | null, stopped: boolean): void {
  const { config, car } = s;
  const { p } = s.cloud;
  s.due.weighed();
  const straight = stopped || car.isStraight;
  const compare = straight || car.sinceComparedM >= config.maxCompareM;
  const byTurn = compare && car.knowsTurnSinceCompared;

  const carTurn = car.turnSinceComparedRad;
  const missing = (straight ? config.turnShare : config.curveShare) * Math.abs(carTurn);
  const turnVar = car.turnVarSinceCompared + square(config.roadSigmaRad) + square(missing);
  const penalty = offRoadPenalty(s);
  if (straight && !stopped) checkLostTurn(s);

  for (let i = 0; i < p.size; i++) {
    if (p.offRoad[i] === 1) {
      p.logw[i] += penalty;
    } else if (byTurn) {
      const mismatch = wrap(carTurn - (p.roadTurn[i] - p.anchorTurn[i]));
      p.logw[i] -= (0.5 * mismatch * mismatch) / turnVar;
    }
    if (compare) p.anchorTurn[i] = p.roadTurn[i];
    if (straight) p.straightTurn[i] = p.roadTurn[i];
  }
  if (prior) weighByPrior(s, prior, straight);
  if (compare) car.compared();
  if (straight) car.droveStraight();
  normalize(p);
  maybeResample(s);
}

/** The heading only counts on a straight: in a bend, road and car differ by where along it each one is. */
function weighByPrior({ cloud: { p }, config }: FilterState, prior: FilterPrior, straight: boolean): void {
  const headingVar = square(config.absHeadingInflation * prior.psiSigma) + square(config.roadSigmaRad);
  const positionVar = square(
    Math.max(config.ekfPositionInflation * prior.posSigma, config.ekfPositionFloorM),
  );
  const byHeading = straight ? (0.5 * config.absHeadingScale) / headingVar : 0;
  const byPosition = (0.5 * config.ekfPositionScale) / positionVar;
  for (let i = 0; i < p.size; i++) {
    const turned = wrap(p.psi[i] - prior.psi);
    const de = p.e[i] - prior.e;
    const dn = p.n[i] - prior.n;
    p.logw[i] -= byHeading * turned * turned + byPosition * (de * de + dn * dn);
  }
}

/** Being off the roads is likely in a yard and absurd at speed. Before the car is found it is neither. */
function offRoadPenalty({ config, cloud, car: { speedMps } }: FilterState): number {
  const { freeMps, fullMps, factor } = config.offRoadSpeed;
  const fast = cloud.isResolved ? clamp((speedMps - freeMps) / (fullMps - freeMps), 0, 1) : 0;
  return config.offRoadLogPenalty * (1 + (factor - 1) * fast);
}
