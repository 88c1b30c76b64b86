/** A hypothesis that faces against the car's known heading counts this many times less. */
export const HEADING_CUE_FACTOR = 100;
/** A hypothesis that drives against the route counts this many times less. */
export const ROUTE_CUE_FACTOR = 4;

/** How the dot is chosen and steadied; read at each use, so that it can be tried out while driving. */
export const puckTuning = {
  headingCueFactor: HEADING_CUE_FACTOR,
  headingCueRad: Math.PI / 2,
  routeCueFactor: ROUTE_CUE_FACTOR,
  steady: true,
  /** A dot that ran ahead gives way so fast. */
  steadyBackMps: 1,
  /** A dot that lags catches up so fast. */
  steadyCatchMps: 8,
  /** Farther off it jumps. */
  steadyMaxM: 80,
  /** It never lags or leads by more. */
  steadyHoldM: 15,
  /** How fast it may slide from road to road. */
  slideMps: 25,
};
