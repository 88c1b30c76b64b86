import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import {
  type GestureResponderEvent,
  StyleSheet,
  Text,
  type TextProps,
  View,
  type ViewProps,
} from 'react-native';

const DEFAULT_FONT_SIZE = 14;
const SMALLEST_FIT = 0.5;
const FIT_STEPS = 6;
/** Browsers lay out in steps of this many points. */
const LAYOUT_STEP = 1 / 64;

/** A text on the page, and what it should fit. */
interface FittedText {
  element: HTMLElement;
  /** Points, when it need not shrink. */
  fontSize: number;
  lines: number;
}

type FittedGroup = Map<HTMLElement, FittedText>;

const FitGroupContext = createContext<FittedGroup | null>(null);

/** Its `FitText`s shrink alike: by as much as the one that needs it most. */
export function FitGroup({ children }: { children: ReactNode }) {
  const [group] = useState<FittedGroup>(() => new Map());
  return <FitGroupContext value={group}>{children}</FitGroupContext>;
}

/** By the window they are drawn in: a covered one draws nothing. */
const changed = new WeakMap<Window, Set<FittedGroup>>();

/**
 * Once for all texts that change before the next drawing, which lays the page out in any case: here it would hold up whoever
 * changed the page.
 */
function fitSoon(group: FittedGroup, { ownerDocument }: HTMLElement): void {
  const page = ownerDocument.defaultView!;
  const groups = changed.get(page);
  if (groups) {
    groups.add(group);
    return;
  }
  changed.set(page, new Set([group]));
  page.requestAnimationFrame(() => {
    const groups = [...changed.get(page)!].map(texts => [...texts.values()]);
    changed.delete(page);
    shrink(groups);
  });
}

/** Text that shrinks until it fits its lines, to half its size at least. */
export function FitText({ lines = 1, ...props }: TextProps & { lines?: number }) {
  const text = useRef<Text>(null);
  const [alone] = useState<FittedGroup>(() => new Map());
  const group = useContext(FitGroupContext) ?? alone;
  const { fontSize = DEFAULT_FONT_SIZE, fontVariant = [] } = StyleSheet.flatten(props.style) ?? {};
  const fit = useRef(() => {});
  const drawn = useRef('');

  // Any drawing may bring other words. To measure them has the whole page laid out, so the same ones are left alone, and
  // so is another number in digits that are all equally wide.
  useLayoutEffect(() => {
    const element = elementOf(text.current);
    if (!element) return;
    fit.current = () => {
      group.set(element, { element, fontSize, lines });
      fitSoon(group, element);
    };
    const before = drawn.current;
    const words = element.textContent ?? '';
    const shape = fontVariant.includes('tabular-nums') ? words.replace(/\d/g, '0') : words;
    drawn.current = [fontSize, lines, element.className, shape].join('\n');
    if (drawn.current !== before) fit.current();
  });

  useEffect(() => {
    const element = elementOf(text.current);
    if (!element) return;
    const { fonts } = element.ownerDocument;
    const refit = () => fit.current();
    const observer = new ResizeObserver(refit);
    observer.observe(element);
    // A text that is as wide as its words alone doesn't grow with its row.
    observer.observe(element.parentElement!);
    // The app draws before its fonts have arrived. To ask whether they are ready has the whole page laid out.
    fonts.addEventListener('loadingdone', refit);
    return () => {
      observer.disconnect();
      fonts.removeEventListener('loadingdone', refit);
      fit.current = () => {};
      group.delete(element);
    };
  }, [group]);

  return <Text {...props} ref={text} numberOfLines={lines} />;
}

function shrink(groups: FittedText[][]): void {
  const shares = fittingShares(groups.flat());
  for (const group of groups) {
    const share = Math.min(...group.map(text => shares.get(text)!));
    for (const text of group) {
      resize(text, share);
      text.element.style.textOverflow = '';
    }
  }
}

/** The largest share of its size, down to a half, at which each text fits. */
function fittingShares(texts: FittedText[]): Map<FittedText, number> {
  const shares = new Map(texts.map(text => [text, 1]));
  const ranges = new Map(tooLarge(shares).map(text => [text, { fitting: SMALLEST_FIT, tooLarge: 1 }]));
  for (let step = 0; step < FIT_STEPS && ranges.size > 0; step++) {
    const tried = new Map([...ranges].map(([text, range]) => [text, (range.fitting + range.tooLarge) / 2]));
    const refused = new Set(tooLarge(tried));
    for (const [text, share] of tried) ranges.get(text)![refused.has(text) ? 'tooLarge' : 'fitting'] = share;
  }
  for (const [text, { fitting }] of ranges) shares.set(text, fitting);
  return shares;
}

/** Changes all before it measures the first: behind each change a browser lays the whole page out again. */
function tooLarge(shares: Map<FittedText, number>): FittedText[] {
  for (const [text, share] of shares) {
    resize(text, share);
    // Otherwise a browser breaks a word that is too long, and finds that it fits.
    text.element.style.overflowWrap = 'normal';
    // A text that is already cut is measured only up to the dots.
    if (text.lines === 1) text.element.style.textOverflow = 'clip';
  }
  return [...shares.keys()].filter(text => !fits(text));
}

function resize({ element, fontSize }: FittedText, share: number): void {
  element.style.fontSize = `${fontSize * share}px`;
}

function fits({ element, fontSize, lines }: FittedText): boolean {
  if (lines === 1) return fitsLine(element);
  // Letters may reach out of a low last line, but never by half a line.
  const isLow = element.scrollHeight < element.clientHeight + fontSize / 2;
  return isLow && element.scrollWidth <= element.clientWidth;
}

/** A browser cuts a text that is a fraction of a point too wide; `scrollWidth` knows only whole ones. */
function fitsLine(element: HTMLElement): boolean {
  const text = element.ownerDocument.createRange();
  text.selectNodeContents(element);
  const { width, paddingLeft, paddingRight } = getComputedStyle(element);
  const textWidth = text.getBoundingClientRect().width;
  // A pressed button is drawn smaller, its text alike.
  const drawnSize = element.getBoundingClientRect().width / Number.parseFloat(width);
  const room = Number.parseFloat(width) - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  return !(textWidth / drawnSize > room + LAYOUT_STEP);
}

/** After a tap the browser moves the thumb only when the finger has long left. */
const CHANGE_FOLLOWS_MS = 100;

export interface LevelInputProps {
  value: number;
  min: number;
  max: number;
  /** Places to rest at between the two ends. */
  stops: number;
  label?: string;
  /** The value in words, for screen readers. */
  valueText?: string;
  /** Colour of the thumb and the filled part; the browser's own without it. */
  color?: string;
  onChange(value: number): void;
  onRelease(value: number): void;
}

export function LevelInput({ value, min, max, stops, label, valueText, color, ...answers }: LevelInputProps) {
  const { onChange, onRelease } = answers;
  const input = useRef<HTMLInputElement>(null);
  const release = useRef(onRelease);
  release.current = onRelease;

  // The input keeps its own value, so that a caller who is slow to answer doesn't pull the thumb back.
  useEffect(() => {
    if (input.current && input.current.valueAsNumber !== value) input.current.value = String(value);
  }, [value]);

  // React's onChange reports every movement. Letting go is the browser's own "change", which follows the finger's
  // end, but not when the thumb lies where it lay before.
  useEffect(() => {
    const element = input.current;
    if (!element) return;
    const ended = new AbortController();
    const { signal } = ended;
    let held = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const letGo = () => {
      clearTimeout(timer);
      release.current(element.valueAsNumber);
    };
    const lift = ({ type }: Event) => {
      if (held && type === 'pointerup') timer = setTimeout(letGo, CHANGE_FOLLOWS_MS);
      held = false;
    };
    element.addEventListener('change', letGo, { signal });
    element.addEventListener(
      'pointerdown',
      () => {
        held = true;
      },
      { signal },
    );
    // The finger may end anywhere; taken for a scroll it leaves the thumb alone.
    for (const end of ['pointerup', 'pointercancel'])
      element.ownerDocument.addEventListener(end, lift, { signal });
    return () => {
      clearTimeout(timer);
      ended.abort();
    };
  }, []);

  return (
    <input
      ref={input}
      type="range"
      aria-label={label}
      aria-valuetext={valueText}
      min={min}
      max={max}
      step={(max - min) / (stops + 1)}
      defaultValue={value}
      onChange={event => onChange(event.currentTarget.valueAsNumber)}
      style={{ width: '100%', height: 44, margin: 0, accentColor: color, touchAction: 'pan-y' }}
    />
  );
}

export interface NamedAction {
  name: string;
  label: string;
  /** The arrow key it lies on. Otherwise the first action lies on "up", the second on "down". */
  arrow?: Arrow;
}

const ARROWS = ['ArrowUp', 'ArrowDown'] as const;
type Arrow = (typeof ARROWS)[number];

type ActionViewProps = ViewProps & {
  actions: NamedAction[];
  onAction(name: string): void;
  children?: ReactNode;
};

/** A view with actions of its own for screen readers and, on the arrow keys, for keyboards. */
export function ActionView({ actions, onAction, children, ...props }: ActionViewProps) {
  const keys = {
    onKeyDown(event: React.KeyboardEvent) {
      const action = actions.find(({ arrow }, i) => (arrow ?? ARROWS[i]) === event.key);
      if (!action || (event.target as Element).tagName === 'INPUT') return;
      event.preventDefault();
      event.stopPropagation();
      onAction(action.name);
    },
  };
  return (
    <View {...props} {...keys}>
      {children}
      {actions.map(({ name, label }) => (
        <button key={name} type="button" tabIndex={-1} style={onlyForReaders} onClick={() => onAction(name)}>
          {label}
        </button>
      ))}
    </View>
  );
}

const onlyForReaders = {
  position: 'absolute',
  width: 1,
  height: 1,
  padding: 0,
  border: 0,
  overflow: 'hidden',
  clipPath: 'inset(50%)',
  whiteSpace: 'nowrap',
} as const;

export function closeKeyboard(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** Where a press hit the pressed view, in points from its corner; a press by key counts as its middle. */
export function pressPoint(event: GestureResponderEvent): { x: number; y: number } {
  // A tap is the browser's click, a long press the touch itself. A key's press comes as the browser's own event,
  // without the view that listens.
  const { currentTarget, target, nativeEvent } = event as unknown as Event & {
    nativeEvent?: MouseEvent | { locationX: number; locationY: number };
  };
  const view = (nativeEvent ? currentTarget : target) as HTMLElement;
  const box = view.getBoundingClientRect();
  let [x, y] = [box.width / 2, box.height / 2];
  if (nativeEvent && 'locationX' in nativeEvent) [x, y] = [nativeEvent.locationX, nativeEvent.locationY];
  else if (nativeEvent?.detail) [x, y] = [nativeEvent.clientX - box.left, nativeEvent.clientY - box.top];
  // The box is as drawn; a pressed button may be drawn smaller than it is.
  return { x: (x * view.offsetWidth) / box.width, y: (y * view.offsetHeight) / box.height };
}

/** Where a view is drawn, in points from the top of its window. */
export function drawnAt(view: View): { top: number; height: number } {
  const { top, height } = elementOf(view)!.getBoundingClientRect();
  return { top, height };
}

/** Here react-native's components are elements of a page, maybe in another window. */
const elementOf = (view: unknown) => view as HTMLElement | null;
