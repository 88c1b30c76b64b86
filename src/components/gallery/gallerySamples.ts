/*
 * Holds the data behind the gallery: positions, speeds, cameras and routes, with lists that pair a
 * bilingual caption with the state to draw. Positions start from samplePosition and active routes
 * from driven, which fill in defaults that a sample then overrides. What depends on the clock is
 * built by datedSamples from one moment, while the rest is constant. The lists' English captions
 * double as React keys in the groups, so within a list they must differ.
 */
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import type { AdapterStatus } from '../../services/navigation/adapterStatus';
import type { ShownPosition } from '../../services/position/shownPosition';
import type { GuidanceStep, RouteSnapshot } from '../../services/routing/routeSnapshot';
import type { CameraWarning, SpeedReading } from '../../services/speed/speedAlerts';
import type { Bilingual } from './bilingual';

/** What the gallery shows, as the services would tell it. */

const HERE = { lat: 50.45, lon: 30.52 };
const MINUTE_MS = 60_000;

/**
 * Trust sets the accuracy and the source: TRUSTED gives 5 m from gnss, any other state 140 m and
 * fused. The changes are spread last and win over the defaults even when a key holds undefined,
 * which is how WIFI_FIX takes away the speed of 13 m/s.
 */
export function samplePosition(
  trust: TrustState,
  timestamp: number,
  changes: Partial<ShownPosition> = {},
): ShownPosition {
  const isTrusted = trust === 'TRUSTED';
  return {
    ...HERE,
    accuracyM: isTrusted ? 5 : 140,
    speedMps: 13,
    source: isTrusted ? 'gnss' : 'fused',
    trust,
    timestamp,
    ...changes,
  };
}

/**
 * Derived from the function, so a sample added there reaches the groups' props with no second
 * declaration.
 */
export type DatedSamples = ReturnType<typeof datedSamples>;

/** Samples that tell times, all seen from the moment at which the page opened. */
export function datedSamples(nowMs: number) {
  // Times are offsets back from nowMs: the manual position was placed 300 000 ms ago and confirmed
  // 240 000 ms ago. The two outages must start at different times, since startedAt is their key in
  // the list that draws them. The second leaves out both errors, so the card is also drawn without
  // them.
  return {
    nowMs,
    trusted: samplePosition('TRUSTED', nowMs),
    /** Minutes after the satellites were last trusted. */
    sinceTrusted: samplePosition('UNTRUSTED', nowMs, {
      lastTrustedFixAt: nowMs - 4 * MINUTE_MS,
      distanceSinceTrustedM: 2300,
    }),
    ghost: { lat: 50.47, lon: 30.6, accuracyM: 8, timestamp: nowMs },
    manual: { placedAt: nowMs - 5 * MINUTE_MS, confirmedAt: nowMs - 4 * MINUTE_MS, asking: false },
    outages: [
      { startedAt: nowMs - 95_000, distanceM: 1830, errorM: 24, maxErrorM: 61, emulated: false },
      { startedAt: nowMs - 20_000, distanceM: 120, emulated: false },
    ],
  };
}

export interface NavSample {
  caption: Bilingual;
  /** Without it no position is known. */
  trust?: TrustState;
  adapter: AdapterStatus;
  /**
   * Laid over the defaults of samplePosition, and unused when trust is missing, as the position is
   * then null.
   */
  position?: Partial<ShownPosition>;
}

/**
 * Sets the source to gnss, as a NO_FIX position would otherwise be fused. The trust alerts draw
 * this sample too, besides its place in NAV_SAMPLES.
 */
export const WIFI_FIX: NavSample = {
  caption: ['Wi-Fi fix, no adapter', 'позиція за Wi-Fi, без адаптера'],
  trust: 'NO_FIX',
  adapter: 'off',
  position: { source: 'gnss', speedMps: undefined },
};

export const NAV_SAMPLES: NavSample[] = [
  { caption: ['trusted', 'надійна позиція'], trust: 'TRUSTED', adapter: 'on' },
  { caption: ['dead reckoning', 'за даними авто'], trust: 'NO_FIX', adapter: 'on' },
  WIFI_FIX,
  { caption: ['spoofed', 'підміна GPS'], trust: 'UNTRUSTED', adapter: 'on' },
  { caption: ['reacquiring', 'перевірка GPS'], trust: 'REACQUIRING', adapter: 'on' },
  {
    caption: ['placed by hand', 'указано вручну'],
    trust: 'NO_FIX',
    adapter: 'on',
    position: { source: 'manual' },
  },
  { caption: ['no position', 'позиція невідома'], adapter: 'off' },
];

/**
 * The over flag is written by hand and not worked out from the two speeds. At a limit of 50, the
 * sample with 62 (12 above) isn't over, while the one with 67 (17 above) is.
 */
export const SPEED_SAMPLES: { caption: Bilingual; speed: SpeedReading }[] = [
  {
    caption: ['under the limit', 'у межах обмеження'],
    speed: { speedKph: 47, limitKph: 50, over: false },
  },
  {
    caption: ['within the margin', 'у межах допуску'],
    speed: { speedKph: 62, limitKph: 50, over: false },
  },
  { caption: ['over by the margin', 'понад допуск'], speed: { speedKph: 67, limitKph: 50, over: true } },
  {
    caption: ['three-digit limit', 'тризначне обмеження'],
    speed: { speedKph: 128, limitKph: 110, over: true },
  },
];

/**
 * Drawn twice, in the list of cameras and under a route banner, so a change here shows in both
 * places.
 */
export const SLOW_DOWN: CameraWarning = {
  id: 3,
  distanceM: 180,
  progress: 0.78,
  limitKph: 50,
  slowDown: true,
};

export const CAMERA_SAMPLES: { caption: Bilingual; camera: CameraWarning }[] = [
  {
    caption: ['camera ahead', 'камера попереду'],
    camera: { id: 1, distanceM: 600, progress: 0.4, limitKph: 50, slowDown: false },
  },
  {
    caption: ['no limit known', 'обмеження невідоме'],
    camera: { id: 2, distanceM: 1200, progress: 0.05, slowDown: false },
  },
  { caption: ['slow down', 'зменште швидкість'], camera: SLOW_DOWN },
  {
    caption: ['slow down, three digits', 'зменште швидкість, тризначне'],
    camera: { id: 4, distanceM: 90, progress: 0.9, limitKph: 110, slowDown: true },
  },
];

export const DESTINATION = { lat: 50.4, lon: 30.6 };

/** The language names the destination. */
export type SampleRoute = Omit<RouteSnapshot, 'destination'>;

/**
 * The base of the other routes: driven and the failed sample spread it and replace the status. A
 * field set here reaches all the route samples that don't override it.
 */
export const PLANNING: SampleRoute = {
  stops: [],
  status: 'planning',
  planId: 1,
  planReason: 'new',
  replanning: false,
};

/**
 * The numbers agree with the plan in driven: 300 m along plus 30 700 m remaining make its 31 000
 * m, and the maneuver at nextIndex 1 lies at 900 m, which is 600 m ahead. Change them together.
 */
const GUIDANCE: GuidanceStep = {
  state: 'on',
  alongM: 300,
  offM: 4,
  remainingM: 30_700,
  remainingS: 2400,
  nextStop: null,
  toStopM: 0,
  toStopS: 0,
  reachedStops: [],
  passedStops: [],
  nextIndex: 1,
  toNextM: 600,
  isTakingNext: false,
  thenIndex: null,
  passedIndex: 0,
  progressAt: HERE,
};

/**
 * Guidance is merged field by field, but changes only at the top level, so a guidance inside
 * changes would replace the merged one whole. Nothing is recalculated: with toNextM set to 80,
 * alongM is still 300.
 */
function driven(guidance: Partial<GuidanceStep> = {}, changes: Partial<SampleRoute> = {}): SampleRoute {
  return {
    ...PLANNING,
    status: 'active',
    plan: {
      legs: [],
      lengthM: 31_000,
      durationS: 2460,
      coordinates: [],
      offRoadM: { start: 0, end: 0 },
    },
    maneuvers: [
      { kind: 'depart', atM: 0, ...HERE, turnRad: 0 },
      { kind: 'roundabout', atM: 900, lat: 50.45, lon: 30.53, turnRad: 1.2, exit: 3 },
      { kind: 'keep-right', atM: 960, lat: 50.45, lon: 30.54, turnRad: 0.3 },
      { kind: 'arrive', atM: 31_000, ...DESTINATION, turnRad: 0 },
    ],
    guidance: { ...GUIDANCE, ...guidance },
    ...changes,
  };
}

/**
 * Calls driven while the module loads, so PLANNING, GUIDANCE and DESTINATION must be declared
 * above; reading a const before its declaration throws.
 */
export const ON_ROUTE = driven();

/**
 * Everything but the caption is spread into SampleBanner as props, so a new field here must be one
 * that the banner accepts.
 */
export interface RouteSample {
  caption: Bilingual;
  route: SampleRoute;
  muted?: boolean;
  offPhone?: boolean;
}

/**
 * A route that is planned again, or whose re-plan failed, stays active and keeps its plan and
 * maneuvers. The thenIndex of 2 points at the keep-right at 960 m, 60 m after the roundabout.
 */
export const ROUTE_SAMPLES: RouteSample[] = [
  { caption: ['planning', 'прокладаємо маршрут'], route: PLANNING },
  {
    caption: ['failed', 'маршрут не знайдено'],
    route: { ...PLANNING, status: 'failed', failure: 'no-road-at-destination' },
  },
  { caption: ['on route', 'на маршруті'], route: ON_ROUTE },
  {
    caption: ['new route, looking for other routes', 'новий маршрут, шукаємо інші'],
    route: driven({}, { findingAlternatives: true }),
  },
  {
    caption: ['on route, then keep right, muted', 'на маршруті, потім тримайтеся правіше, без звуку'],
    route: driven({ toNextM: 80, thenIndex: 2 }),
    muted: true,
  },
  {
    caption: ["voice to the car's Bluetooth", 'голос через Bluetooth авто'],
    route: ON_ROUTE,
    offPhone: true,
  },
  {
    caption: ['planning again', 'перепрокладаємо маршрут'],
    route: driven({ state: 'off' }, { replanning: true }),
  },
  {
    caption: ['re-plan failed', 'не вдалося перепрокласти маршрут'],
    route: driven({ state: 'off' }, { replanFailure: 'no-route' }),
  },
  { caption: ['position uncertain', 'позиція неточна'], route: driven({ state: 'unsure' }) },
  { caption: ['arrived', 'прибуття'], route: driven({ state: 'arrived' }) },
];
