import type { Map as MapLibreMap } from 'maplibre-gl';
import { radians } from '../degrees';
import type { Look } from './follow';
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
      const [way, wholeWay] = [LONGEST_REST_MS, LATEST_MS].map(ms => wayOnScreen(from, lookAfter(ms), view));
      const wayPt = movedPt(way, from.anchor.x * width, from.anchor.y * height);
      const share = Math.min(1, FARTHEST_PT / wayPt, MOST_BARE_PT / Math.max(0, barePt(way, view)));
      // A slow phone has to get to other things, too.
      const restMs = Math.max(drawnInMs, share * LONGEST_REST_MS);
      if (restMs < 1.5 * FRAME_MS) return 0;
      const isSeen = wayPt * FRAME_MS > UNSEEN_PT * LONGEST_REST_MS;
      const steps = Math.round(LATEST_MS / FRAME_MS / 2);
      const places = [
        { transform: 'none' },
        { transform: String(way), offset: LONGEST_REST_MS / LATEST_MS },
        { transform: String(wholeWay) },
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

export interface View {
  width: number;
  height: number;
  /** Degrees from the upper to the lower edge. */
  fieldOfView: number;
}

/** Moves a picture of one look to where another one shows the same ground. */
export function wayOnScreen(from: Look, to: Look, view: View): DOMMatrix {
  return groundOnScreen(to, from, view).multiply(groundOnScreen(from, from, view).inverse());
}

/** The ground is measured from the origin's place, in points of its zoom. */
function groundOnScreen(look: Look, origin: Look, { width, height, fieldOfView }: View): DOMMatrix {
  const worldPt = WORLD_PT * 2 ** origin.zoom;
  const east = ((look.lon - origin.lon) / 360) * worldPt;
  const north = ((mercatorY(look.lat) - mercatorY(origin.lat)) / (2 * Math.PI)) * worldPt;
  const cameraPt = height / 2 / Math.tan(radians(fieldOfView) / 2);
  const pitch = radians(look.pitch);
  // Without a third dimension, which a picture has lost, the way back to the ground is there.
  const tilt = [1, 0, 0, 0, 0, Math.cos(pitch), 0, -Math.sin(pitch) / cameraPt, 0, 0, 1, 0, 0, 0, 0, 1];
  return new DOMMatrix()
    .translate(look.anchor.x * width, look.anchor.y * height)
    .multiply(new DOMMatrix(tilt))
    .rotate(-look.bearing)
    .scale(2 ** (look.zoom - origin.zoom))
    .translate(-east, north);
}

/** How wide a strip at the edges of the view such a picture leaves bare. */
function barePt(way: DOMMatrix, { width, height }: View): number {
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

function movedPt(way: DOMMatrix, x: number, y: number): number {
  const moved = pointOf(way, x, y);
  return Math.hypot(moved.x - x, moved.y - y);
}

function pointOf(way: DOMMatrix, atX: number, atY: number): { x: number; y: number } {
  const { x, y, w } = way.transformPoint({ x: atX, y: atY });
  return { x: x / w, y: y / w };
}
