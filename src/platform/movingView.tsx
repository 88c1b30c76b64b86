import { Component, createRef, type ReactNode, type Ref } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { onFrame } from './clock';

const COME = { duration: 200, easing: 'cubic-bezier(0.33, 1, 0.68, 1)' };
const MOVE = { duration: 200, easing: 'cubic-bezier(0.65, 0, 0.35, 1)' };
/** What leaves is no news any more. */
const GO = { duration: 150 };

export interface MovingViewProps {
  /** From so many points further down it comes, and there it goes; 0 only fades. */
  wayPt: number;
  /** Whether it glides to a new place, rather than being there at once. */
  glides: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/**
 * Fades in, makes room for others, and is still seen going when it has left the page. Touches beside its children reach what
 * lies behind. The browser moves it by itself: an animation written as a style would have the whole page styled anew.
 */
export class MovingView extends Component<MovingViewProps> {
  private readonly view = createRef<HTMLElement>();

  override componentDidMount(): void {
    const element = this.view.current!;
    shown.add(element);
    element.animate([away(this.props.wayPt), HERE], COME);
  }

  override getSnapshotBeforeUpdate(): Place {
    return placeOf(this.view.current!);
  }

  override componentDidUpdate(_props: MovingViewProps, _state: unknown, before: Place): void {
    if (this.props.glides) glideSoon(this.view.current!, before);
  }

  override componentWillUnmount(): void {
    const element = this.view.current!;
    goOn(element, placeOf(element), this.props.wayPt);
    shown.delete(element);
    drawn.delete(element);
  }

  override render(): ReactNode {
    const { style, children } = this.props;
    return (
      <View ref={this.view as unknown as Ref<View>} style={[styles.view, style]}>
        {children}
      </View>
    );
  }
}

const styles = StyleSheet.create({ view: { pointerEvents: 'box-none' } });

const HERE = { opacity: 1, transform: 'none' };
const away = (wayPt: number) => ({ opacity: 0, transform: `translateY(${wayPt}px)` });

interface Place {
  /** Where it is seen, maybe on its way. */
  seen: DOMRect;
  /** Where it belongs. */
  own: string;
}

const shown = new Set<HTMLElement>();
let places: Map<HTMLElement, Place> | null = null;

/**
 * Where a view was before this change of the page. All are looked up at once: after the first of them has gone, the page would
 * have to be laid out for each of the others, and they would have moved.
 */
function placeOf(element: HTMLElement): Place {
  if (!places) {
    places = new Map([...shown].map(one => [one, lookUp(one)]));
    queueMicrotask(() => {
      places = null;
    });
  }
  return drawn.get(element) ?? places.get(element) ?? lookUp(element);
}

function lookUp(element: HTMLElement): Place {
  const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = element;
  return {
    seen: element.getBoundingClientRect(),
    own: [offsetLeft, offsetTop, offsetWidth, offsetHeight].join(),
  };
}

const glides = new WeakMap<HTMLElement, Animation>();

/** Where views were when the page was last drawn. */
const drawn = new Map<HTMLElement, Place>();

/** Waits for the next drawing, which lays the page out in any case: here it would hold up whoever changed the page. */
function glideSoon(element: HTMLElement, before: Place): void {
  if (element.ownerDocument.hidden) return;
  if (drawn.size === 0) onFrame(glideAll);
  if (!drawn.has(element)) drawn.set(element, before);
}

function glideAll(): void {
  const moved = [...drawn].filter(([element, { own }]) => lookUp(element).own !== own);
  drawn.clear();
  for (const [element] of moved) glides.get(element)?.cancel();
  const ends = moved.map(([element]) => element.getBoundingClientRect());
  moved.forEach(([element, { seen }], i) => {
    glide(element, seen, ends[i]);
  });
}

function glide(element: HTMLElement, from: DOMRect, to: DOMRect): void {
  // A covered screen gives its views no size, and when it is back everything would fly in from the corner.
  if (from.width === 0 || to.width === 0) return;
  const right = from.x - to.x + (from.width - to.width) / 2;
  const down = from.y - to.y + (from.height - to.height) / 2;
  const size = `${from.width / to.width}, ${from.height / to.height}`;
  const start = { transform: `translate(${right}px, ${down}px) scale(${size})` };
  glides.set(element, element.animate([start, { transform: 'none' }], MOVE));
}

/** Puts the element back where it was seen, until it has faded. */
function goOn(element: HTMLElement, { seen }: Place, wayPt: number): void {
  const around = element.offsetParent;
  // In a hidden page no animation ends: what went in hours would pile up.
  if (!around || seen.width === 0 || element.ownerDocument.hidden) return;
  const scrolled = [...element.querySelectorAll('*')]
    .map(part => ({ part, top: part.scrollTop }))
    .filter(({ top }) => top > 0);
  // React takes it out of the page in this turn.
  queueMicrotask(() => {
    // The whole screen has gone.
    if (!around.isConnected) return;
    const { left, top } = around.getBoundingClientRect();
    Object.assign(element.style, {
      position: 'absolute',
      left: `${seen.left - left - around.clientLeft + around.scrollLeft}px`,
      top: `${seen.top - top - around.clientTop + around.scrollTop}px`,
      width: `${seen.width}px`,
      height: `${seen.height}px`,
      margin: '0',
    });
    around.append(element);
    for (const { part, top } of scrolled) part.scrollTop = top;
    element.animate([HERE, away(wayPt)], GO).onfinish = () => element.remove();
  });
}
