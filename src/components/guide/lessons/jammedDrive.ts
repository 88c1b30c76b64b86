import type { TextKey } from '../../../i18n/strings';
import type { Point } from '../map/drawing';
import type { StatusLook } from '../map/MapMocks';

/** What the home screen shows at one stage of the drive, and what there is to say about it. */
export interface JamStage extends StatusLook {
  /** Radius of the dot's circle, in units of the map. */
  r: number;
  /** How long and how far ago the last trusted position was. */
  since?: { minutes: number; backM?: number };
  /** The car may also be on the street beside this one. */
  alt?: boolean;
  /** The dot stays where GPS was last good. */
  hold?: boolean;
  app: TextKey;
  you: TextKey;
}

export const JAM_STAGE_LABELS = [
  'jamStageOk',
  'jamStageJammed',
  'jamStageLater',
  'jamStageTurn',
  'jamStageBack',
] as const;

/** How far the car has come at each stage, in units of the map. */
export const JAM_STAGE_DISTANCES = [20, 75, 150, 265, 350];

const trusted: JamStage = {
  color: 'ok',
  label: 'sOk',
  source: 'srcGnss',
  accuracyM: 5,
  r: 9,
  app: 'jamOkApp',
  you: 'dotOkYou',
};
const back: JamStage = {
  color: 'warn',
  label: 'sReacq',
  source: 'srcVerify',
  accuracyM: 8,
  r: 9,
  app: 'jamBackApp',
  you: 'dotReacqYou',
};
const byCar = { color: 'idle', label: 'sNoFix', source: 'srcDR' } as const;
const stuck = { color: 'idle', label: 'sNoFix', source: 'jamLastGps', hold: true } as const;

export const JAM_STAGES: readonly JamStage[] = [
  trusted,
  {
    ...byCar,
    accuracyM: 12,
    r: 14,
    since: { minutes: 0, backM: 250 },
    app: 'jamJammedApp',
    you: 'dotOkYou',
  },
  {
    ...byCar,
    accuracyM: 40,
    r: 34,
    since: { minutes: 4, backM: 2300 },
    alt: true,
    app: 'jamLaterApp',
    you: 'jamLaterYou',
  },
  {
    ...byCar,
    accuracyM: 15,
    r: 16,
    since: { minutes: 6, backM: 3100 },
    app: 'jamTurnApp',
    you: 'jamTurnYou',
  },
  back,
];

export const JAM_STAGES_NO_ADAPTER: readonly JamStage[] = [
  trusted,
  {
    ...stuck,
    accuracyM: 300,
    r: 46,
    since: { minutes: 0 },
    app: 'jamNoAdJammedApp',
    you: 'jamNoAdJammedYou',
  },
  {
    ...stuck,
    accuracyM: 3600,
    r: 210,
    since: { minutes: 4 },
    app: 'jamNoAdLaterApp',
    you: 'jamNoAdLaterYou',
  },
  {
    ...stuck,
    accuracyM: 5400,
    r: 260,
    since: { minutes: 6 },
    app: 'jamNoAdTurnApp',
    you: 'jamNoAdTurnYou',
  },
  { ...back, app: 'jamNoAdBackApp' },
];

/** North up one street, then east along the next. */
const START = { x: 120, y: 380 };
const CORNER = { x: 120, y: 180 };
const END_X = 270;
const TO_CORNER = START.y - CORNER.y;

export function jamPointAt(distance: number): Point & { headingDeg: number } {
  if (distance <= TO_CORNER) return { x: START.x, y: START.y - distance, headingDeg: 0 };
  return { x: Math.min(END_X, CORNER.x + distance - TO_CORNER), y: CORNER.y, headingDeg: 90 };
}

/** The path that the car has left behind. */
export function jamTrail(distance: number): string {
  const { x, y } = jamPointAt(distance);
  return `M${START.x} ${START.y}V${y}${distance > TO_CORNER ? `H${x}` : ''}`;
}
