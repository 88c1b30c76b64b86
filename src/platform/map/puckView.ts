import type { Ground } from './puckGround';
import type { PuckPose } from './puckMotion';
import { circleShape, coneShape, dotShape, glowShape, outerR, type PuckStyle } from './puckShape';

const SVG = 'http://www.w3.org/2000/svg';
let pucks = 0;

/** How the camera looks at the puck. */
export interface PuckLook {
  bearing: number;
  pitch: number;
  ground: Ground;
}

/** The puck's drawing over the map: it stands on the ground, so its cone tilts with the map while the dot stays round. */
export interface PuckView {
  /** A JSON text as the app's palette gives it; null draws nothing. */
  setStyle(style: PuckStyle | null): void;
  draw(pose: PuckPose, at: { x: number; y: number }, look: PuckLook): void;
  remove(): void;
}

export function createPuckView(container: HTMLElement): PuckView {
  const id = `puck${pucks++}`;
  const root = container.ownerDocument.createElement('div');
  root.style.cssText =
    'position:absolute;left:0;top:0;width:0;height:0;pointer-events:none;will-change:transform';
  root.hidden = true;
  const circle = createCircle(root);
  const [glow, cone, dot] = [drawing(root), drawing(root), drawing(root)];
  container.appendChild(root);

  let style: PuckStyle | null = null;
  let drawn = { doubt: false, halfDeg: null as number | null, style: null as PuckStyle | null };

  function reshape({ doubt, halfDeg }: PuckPose): void {
    if (!style || (drawn.style === style && drawn.doubt === doubt && drawn.halfDeg === halfDeg)) return;
    drawn = { doubt, halfDeg, style };
    glow.innerHTML = glowShape(style, doubt, id);
    cone.innerHTML = coneShape(style, doubt, halfDeg);
    dot.innerHTML = dotShape(style, doubt);
  }

  return {
    setStyle(next) {
      style = next;
      if (!style) root.hidden = true;
    },
    draw(pose, at, { bearing, pitch, ground }) {
      root.hidden = !style;
      if (!style) return;
      circle.draw(pose, style, ground);
      // The car's own picture is in its place, in the same circle.
      for (const part of [glow, cone, dot]) part.style.display = pose.hidden ? 'none' : '';
      root.style.transform = `translate(${at.x.toFixed(2)}px, ${at.y.toFixed(2)}px)`;
      if (pose.hidden) return;
      reshape(pose);
      if (pose.courseDeg === null) cone.style.display = 'none';
      else
        cone.style.transform = `rotateX(${pitch.toFixed(1)}deg) rotateZ(${(pose.courseDeg - bearing).toFixed(1)}deg)`;
    },
    remove: () => root.remove(),
  };
}

/** The circle is drawn anew only when it has another size: on the way the ground alone moves. */
function createCircle(parent: HTMLElement) {
  const svg = drawing(parent);
  let drawn = '';
  return {
    draw({ accuracyM, doubt }: PuckPose, style: PuckStyle, { pxPerM, transform }: Ground): void {
      const r = Math.round(accuracyM * pxPerM);
      const isCovered = !(r > outerR(style));
      svg.style.display = isCovered ? 'none' : '';
      if (isCovered) return;
      const shape = circleShape(style, doubt, r);
      if (shape !== drawn) svg.innerHTML = drawn = shape;
      svg.style.transform = transform;
    },
  };
}

function drawing(parent: HTMLElement): SVGSVGElement {
  const svg = parent.ownerDocument.createElementNS(SVG, 'svg');
  svg.setAttribute('width', '1');
  svg.setAttribute('height', '1');
  // The shapes lie around the corner, which is also what they turn about.
  svg.style.cssText = 'position:absolute;left:0;top:0;overflow:visible;transform-origin:0 0';
  parent.appendChild(svg);
  return svg;
}
