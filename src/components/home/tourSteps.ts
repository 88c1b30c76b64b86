import type { TextKey } from '../../i18n/strings';

/** What the driver can try during the tour: unfold the status, hold a finger on the map, press the camera button. */
export type TourTry = 'status' | 'hold' | 'follow';

/** Points from the tour's upper left corner. */
export interface Frame {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Where the parts of the home screen are; what isn't there has no step. */
export interface TourFrames {
  window: Frame;
  status: Frame | null;
  follow: Frame | null;
  toolbar: Frame | null;
}

export interface TourStep {
  title: TextKey;
  body: TextKey;
  /** The part of the screen that stays bright. */
  hole: Frame;
  radius: number;
  /** Touches reach the hole. `done` praises the driver for it. */
  tries?: { id: TourTry; done: TextKey };
}

const STATUS = { grownBy: 6, maxRadius: 34 };
const DOT_SIDE = 140;
/** Right of the dot and above it. */
const HOLD = { side: 92, x: 0.72, y: 0.34 };
const FOLLOW_GROWN_BY = 8;
/** The bottom bar lays its three equal buttons out like this. */
const BAR = { inset: 6, gap: 4 };
const BUTTON = { grownBy: 4, radius: 24 };

export function tourSteps({ window: { w, h }, status, follow, toolbar }: TourFrames): TourStep[] {
  const steps: TourStep[] = [];
  if (status) {
    const hole = grown(status, STATUS.grownBy);
    steps.push({
      title: 'tourStatusTitle',
      body: 'tourStatusBody',
      hole,
      radius: Math.min(hole.h / 2, STATUS.maxRadius),
      tries: { id: 'status', done: 'tourStatusTried' },
    });
  }
  steps.push(
    {
      title: 'tourDotTitle',
      body: 'tourDotBody',
      ...round({ x: w / 2, y: h / 2 }, DOT_SIDE),
    },
    {
      title: 'tourHoldTitle',
      body: 'tourHoldBody',
      ...round({ x: HOLD.x * w, y: HOLD.y * h }, HOLD.side),
      tries: { id: 'hold', done: 'tourHoldTried' },
    },
  );
  if (follow) {
    const middle = { x: follow.x + follow.w / 2, y: follow.y + follow.h / 2 };
    steps.push({
      title: 'tourFollowTitle',
      body: 'tourFollowBody',
      ...round(middle, Math.max(follow.w, follow.h) + 2 * FOLLOW_GROWN_BY),
      tries: { id: 'follow', done: 'tourFollowTried' },
    });
  }
  if (toolbar) {
    const { radius } = BUTTON;
    steps.push(
      { title: 'tourCarTitle', body: 'tourCarBody', hole: buttonOf(toolbar, 1), radius },
      { title: 'tourMoreTitle', body: 'tourMoreBody', hole: buttonOf(toolbar, 2), radius },
    );
  }
  return steps;
}

function round(middle: { x: number; y: number }, side: number): Pick<TourStep, 'hole' | 'radius'> {
  const radius = side / 2;
  return { hole: { x: middle.x - radius, y: middle.y - radius, w: side, h: side }, radius };
}

function buttonOf({ x, y, w, h }: Frame, index: number): Frame {
  const { inset, gap } = BAR;
  const width = (w - 2 * inset - 2 * gap) / 3;
  const button = { x: x + inset + index * (width + gap), y: y + inset, w: width, h: h - 2 * inset };
  return grown(button, BUTTON.grownBy);
}

const grown = ({ x, y, w, h }: Frame, by: number): Frame => ({
  x: x - by,
  y: y - by,
  w: w + 2 * by,
  h: h + 2 * by,
});

/** Points between the hole, the card that explains it, and the edges. */
const AWAY = 16;

type CardPlace = Partial<Record<'left' | 'right' | 'top' | 'bottom', number>> & { maxHeight: number };

/** Where the card stands: below the hole or above it, and beside it where the window is wider than high. */
export function cardPlace(hole: Frame, { w, h }: Frame): CardPlace {
  if (w > h) {
    const beside = { top: AWAY, maxHeight: h - 2 * AWAY };
    const isLeft = hole.x + hole.w / 2 > w / 2;
    return isLeft
      ? { ...beside, left: AWAY, right: w - hole.x + AWAY }
      : { ...beside, left: hole.x + hole.w + AWAY, right: AWAY };
  }
  const sides = { left: AWAY, right: AWAY };
  const isAbove = hole.y + hole.h / 2 > h / 2;
  if (isAbove) return { ...sides, bottom: h - hole.y + AWAY, maxHeight: hole.y - 2 * AWAY };
  const top = hole.y + hole.h + AWAY;
  return { ...sides, top, maxHeight: h - top - AWAY };
}

/** The window with the hole cut out. */
export function scrimPath({ w, h }: Frame, step: Pick<TourStep, 'hole' | 'radius'>): string {
  return `M0 0H${w}V${h}H0Z${holePath(step)}`;
}

export function holePath({ hole: { x, y, w, h }, radius }: Pick<TourStep, 'hole' | 'radius'>): string {
  const r = Math.min(radius, w / 2, h / 2);
  const arc = (dx: number, dy: number) => `a${r} ${r} 0 0 1 ${dx * r} ${dy * r}`;
  const across = w - 2 * r;
  const down = h - 2 * r;
  return (
    `M${x + r} ${y}h${across}${arc(1, 1)}v${down}${arc(-1, 1)}` +
    `h${-across}${arc(-1, -1)}v${-down}${arc(1, -1)}Z`
  );
}
