import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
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

/** Text that shrinks until it fits its lines, to half its size at least. */
export function FitText({ lines = 1, ...props }: TextProps & { lines?: number }) {
  const text = useRef<Text>(null);
  const fontSize = useRef(DEFAULT_FONT_SIZE);
  fontSize.current = StyleSheet.flatten(props.style)?.fontSize ?? DEFAULT_FONT_SIZE;

  useLayoutEffect(() => shrink(elementOf(text.current), fontSize.current, lines));

  useEffect(() => {
    const element = elementOf(text.current);
    if (!element) return;
    const observer = new ResizeObserver(() => shrink(element, fontSize.current, lines));
    observer.observe(element);
    return () => observer.disconnect();
  }, [lines]);

  return <Text {...props} ref={text} numberOfLines={lines} />;
}

function shrink(element: HTMLElement | null, fontSize: number, lines: number): void {
  if (!element) return;
  const fitsAt = (share: number) => {
    element.style.fontSize = `${fontSize * share}px`;
    if (lines === 1) return fitsLine(element);
    // Letters may reach out of a low last line, but never by half a line.
    return element.scrollHeight < element.clientHeight + fontSize / 2;
  };
  if (fitsAt(1)) return;
  let fitting = SMALLEST_FIT;
  let tooLarge = 1;
  for (let step = 0; step < FIT_STEPS; step++) {
    const middle = (fitting + tooLarge) / 2;
    if (fitsAt(middle)) fitting = middle;
    else tooLarge = middle;
  }
  fitsAt(fitting);
}

/** A browser cuts a text that is a fraction of a point too wide; `scrollWidth` knows only whole ones. */
function fitsLine(element: HTMLElement): boolean {
  const { width, paddingLeft, paddingRight } = getComputedStyle(element);
  const text = element.ownerDocument.createRange();
  text.selectNodeContents(element);
  // A text that is already cut is measured only up to the dots.
  element.style.textOverflow = 'clip';
  const textWidth = text.getBoundingClientRect().width;
  element.style.textOverflow = '';
  // A pressed button is drawn smaller, its text alike.
  const drawnSize = element.getBoundingClientRect().width / Number.parseFloat(width);
  const room = Number.parseFloat(width) - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  return !(textWidth / drawnSize > room + LAYOUT_STEP);
}

export interface LevelInputProps {
  value: number;
  min: number;
  max: number;
  /** Places to rest at between the two ends. */
  stops: number;
  label?: string;
  /** Of the thumb and the filled part; the browser's own without it. */
  color?: string;
  onChange(value: number): void;
  onRelease(value: number): void;
}

export function LevelInput({ value, min, max, stops, label, color, onChange, onRelease }: LevelInputProps) {
  const input = useRef<HTMLInputElement>(null);
  const release = useRef(onRelease);
  release.current = onRelease;

  // The input keeps its own value, so that a caller who is slow to answer doesn't pull the thumb back.
  useEffect(() => {
    if (input.current && input.current.valueAsNumber !== value) input.current.value = String(value);
  }, [value]);

  // React's onChange reports every movement; letting go is the browser's own "change".
  useEffect(() => {
    const element = input.current;
    if (!element) return;
    const letGo = () => release.current(element.valueAsNumber);
    element.addEventListener('change', letGo);
    return () => element.removeEventListener('change', letGo);
  }, []);

  return (
    <input
      ref={input}
      type="range"
      aria-label={label}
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
}

type ActionViewProps = ViewProps & {
  actions: NamedAction[];
  onAction(name: string): void;
  children?: ReactNode;
};

/** A view with actions of its own for screen readers and, on the arrow keys, for keyboards. */
export function ActionView({ actions, onAction, children, ...props }: ActionViewProps) {
  const keys = {
    onKeyDown(event: React.KeyboardEvent) {
      const action = actions[['ArrowUp', 'ArrowDown'].indexOf(event.key)];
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
  // A key's press comes as the browser's own event, without the view that listens.
  const { currentTarget, target, nativeEvent } = event as unknown as Event & { nativeEvent?: MouseEvent };
  const view = (nativeEvent ? currentTarget : target) as HTMLElement;
  if (!nativeEvent?.detail) return { x: view.offsetWidth / 2, y: view.offsetHeight / 2 };
  const box = view.getBoundingClientRect();
  // The box is as drawn; a pressed button may be drawn smaller than it is.
  return {
    x: ((nativeEvent.clientX - box.left) * view.offsetWidth) / box.width,
    y: ((nativeEvent.clientY - box.top) * view.offsetHeight) / box.height,
  };
}

/** Here react-native's components are elements of a page, maybe in another window. */
const elementOf = (view: unknown) => view as HTMLElement | null;
