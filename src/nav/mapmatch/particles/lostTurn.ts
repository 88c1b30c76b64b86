import { wrap } from '../../geo/angle';
import type { FilterState } from './filterState';

/** Marks a turn of the car, complete by now, that hardly any particle found a road for. */
export function checkLostTurn(s: FilterState): void {
  const { config, car } = s;
  const { p } = s.cloud;
  const carTurn = car.turnSinceStraightRad;
  if (config.lostTurnRad <= 0 || !s.cloud.isResolved || Math.abs(carTurn) < config.lostTurnRad) return;
  if (!car.knowsTurnSinceStraight || car.speedMps < config.offRoadSpeed.freeMps) return;
  let matching = 0;
  for (let i = 0; i < p.size; i++) {
    if (p.offRoad[i] === 1) continue;
    const mismatch = wrap(carTurn - (p.roadTurn[i] - p.straightTurn[i]));
    if (Math.abs(mismatch) <= config.lostTurnMatchRad) matching += p.w[i];
  }
  if (matching < config.lostTurnShare) s.lostTurn = true;
}

/** Whether the car has turned where no road did, since this was last asked. */
export function takeLostTurn(s: FilterState): boolean {
  const { lostTurn } = s;
  s.lostTurn = false;
  return lostTurn;
}
