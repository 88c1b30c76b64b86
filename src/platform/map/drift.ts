import type { Map as MapLibreMap } from 'maplibre-gl';
import { radians } from '../degrees';
import type { Look } from './followLook';
import { mercatorY, WORLD_PT } from './mercator';

const FRAME_MS = 1000 / 60;
/** Labels come and go with the pictures. */
const LONGEST_REST_MS = 10 * FRAME_MS;
/** So long a picture has somewhere to go: the next one may be late. */
const LATEST_MS = 3 * LONGEST_REST_MS;
/** A house of nine storeys leans by a tenth of the way, and only when it is drawn anew. */
const FARTHEST_PT = 5;
/** Where the map turns, a strip at its edges stays bare until the next picture. */
const MOST_BARE_PT = 3;
/** A picture that moves by less in each frame of the screen moves in every second one only: the graphics rest, too. */
const UNSEEN_PT = 0.8;

/** The last picture of the map, which goes along with the camera until the next one is drawn. */
export interface Drift {
  readonly isUnderWay: boolean;
  /**
   * Sets out from a look to where the camera will be after so many milliseconds. Answers how long to wait before asking for
   * the next frame; 0 leaves the picture where it is.
   */
  begin(from: Look, lookAfter: (ms: number) => Look, drawnInMs: number): number;
  end(): void;
}

/**
 * To draw the map is by far the most that a drive asks of a phone, and to move a picture next to nothing: the browser does it
 * beside the page's scripts, and as smoothly while these are busy.
 */
export function createDrift(map: MapLibreMap): Drift {
  const canvas = map.getCanvas();
  canvas.style.transformOrigin = '0 0';
  let animation: Animation | null = null;

  function end(): void {
    animation?.cancel();
    animation = null;
  }

  return {
    get isUnderWay() {
      return animation !== null;
    },
    begin(from, lookAfter, drawnInMs) {
      end();
      const { width, height } = map.transform;
      const view = { width, height, fieldOfView: map.getVerticalFieldOfView() };
      const toGround = inverse(groundOnScreen(from, from, view));
      const [way, wholeWay] = [LONGEST_REST_MS, LATEST_MS].map(ms =>
        product(groundOnScreen(lookAfter(ms), from, view), toGround),
      );
      const wayPt = movedPt(way, from.anchor.x * width, from.anchor.y * height);
      const share = Math.min(1, FARTHEST_PT / wayPt, MOST_BARE_PT / Math.max(0, barePt(way, view)));
      // A slow phone has to get to other things, too.
      const restMs = Math.max(drawnInMs, share * LONGEST_REST_MS);
      if (restMs < 1.5 * FRAME_MS) return 0;
      const isSeen = wayPt * FRAME_MS > UNSEEN_PT * LONGEST_REST_MS;
      const steps = Math.round(LATEST_MS / FRAME_MS / 2);
      const places = [
        { transform: 'none' },
        { transform: cssOf(way), offset: LONGEST_REST_MS / LATEST_MS },
        { transform: cssOf(wholeWay) },
      ];
      const easing = isSeen ? 'linear' : `steps(${steps}, start)`;
      animation = canvas.animate(places, { duration: LATEST_MS, easing, fill: 'forwards' });
      // However long the picture took, it is where the car is by now.
      animation.startTime = canvas.ownerDocument.timeline.currentTime;
      return restMs - FRAME_MS;
    },
    end,
  };
}

interface View {
  width: number;
  height: number;
  /** Degrees from the upper to the lower edge. */
  fieldOfView: number;
}

/** How a plane lies in the view, in perspective: three rows of three numbers, for x, y and what both are divided by. */
type Lie = readonly number[];

/** The ground is measured from the origin's place, in points of its zoom. */
function groundOnScreen(look: Look, origin: Look, { width, height, fieldOfView }: View): Lie {
  const worldPt = WORLD_PT * 2 ** origin.zoom;
  const east = ((look.lon - origin.lon) / 360) * worldPt;
  const north = ((mercatorY(look.lat) - mercatorY(origin.lat)) / (2 * Math.PI)) * worldPt;
  const scale = 2 ** (look.zoom - origin.zoom);
  const cos = scale * Math.cos(radians(look.bearing));
  const sin = scale * Math.sin(radians(look.bearing));
  const right = [cos, sin, sin * north - cos * east];
  const down = [-sin, cos, cos * north + sin * east];
  const cameraPt = height / 2 / Math.tan(radians(fieldOfView) / 2);
  const pitch = radians(look.pitch);
  const far = down.map((part, i) => (i === 2 ? 1 : 0) - (part * Math.sin(pitch)) / cameraPt);
  return [
    ...right.map((part, i) => part + look.anchor.x * width * far[i]),
    ...down.map((part, i) => part * Math.cos(pitch) + look.anchor.y * height * far[i]),
    ...far,
  ];
}

function product(a: Lie, b: Lie): Lie {
  return a.map((_, i) => {
    const [row, column] = [i - (i % 3), i % 3];
    return a[row] * b[column] + a[row + 1] * b[column + 3] + a[row + 2] * b[column + 6];
  });
}

/** But for its size, by which both coordinates are divided. */
function inverse([a, b, c, d, e, f, g, h, i]: Lie): Lie {
  return [
    e * i - f * h,
    c * h - b * i,
    b * f - c * e,
    f * g - d * i,
    a * i - c * g,
    c * d - a * f,
    d * h - e * g,
    b * g - a * h,
    a * e - b * d,
  ];
}

function cssOf(lie: Lie): string {
  const [a, b, c, d, e, f, g, h] = lie.map(part => part / lie[8]);
  return `matrix3d(${[a, d, 0, g, b, e, 0, h, 0, 0, 1, 0, c, f, 0, 1]})`;
}

/** How wide a strip at the edges of the view such a picture leaves bare. */
function barePt(way: Lie, { width, height }: View): number {
  const [leftTop, rightTop] = [pointOf(way, 0, 0), pointOf(way, width, 0)];
  const [leftBottom, rightBottom] = [pointOf(way, 0, height), pointOf(way, width, height)];
  return Math.max(
    leftTop.x,
    leftBottom.x,
    width - rightTop.x,
    width - rightBottom.x,
    leftTop.y,
    rightTop.y,
    height - leftBottom.y,
    height - rightBottom.y,
  );
}

function movedPt(way: Lie, x: number, y: number): number {
  const moved = pointOf(way, x, y);
  return Math.hypot(moved.x - x, moved.y - y);
}

function pointOf(way: Lie, atX: number, atY: number): { x: number; y: number } {
  const [x, y, far] = [0, 3, 6].map(row => way[row] * atX + way[row + 1] * atY + way[row + 2]);
  return { x: x / far, y: y / far };
}
