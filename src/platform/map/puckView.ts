import type { PuckPose } from './puckMotion';
import { coneShape, dotShape, glowShape, type PuckStyle } from './puckShape';

const SVG = 'http://www.w3.org/2000/svg';
let pucks = 0;

/** The puck's drawing over the map: it stands on the ground, so its cone tilts with the map while the dot stays round. */
export interface PuckView {
  /** A JSON text as the app's palette gives it; null draws nothing. */
  setStyle(style: PuckStyle | null): void;
  draw(pose: PuckPose, at: { x: number; y: number }, camera: { bearing: number; pitch: number }): void;
  remove(): void;
}

export function createPuckView(container: HTMLElement): PuckView {
  const id = `puck${pucks++}`;
  const root = container.ownerDocument.createElement('div');
  root.style.cssText =
    'position:absolute;left:0;top:0;width:0;height:0;pointer-events:none;will-change:transform';
  root.hidden = true;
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
    draw(pose, at, { bearing, pitch }) {
      root.hidden = pose.hidden || !style;
      if (root.hidden) return;
      reshape(pose);
      root.style.transform = `translate(${at.x.toFixed(2)}px, ${at.y.toFixed(2)}px)`;
      cone.style.display = pose.courseDeg === null ? 'none' : '';
      if (pose.courseDeg !== null)
        cone.style.transform = `rotateX(${pitch.toFixed(1)}deg) rotateZ(${(pose.courseDeg - bearing).toFixed(1)}deg)`;
    },
    remove: () => root.remove(),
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
