import { useFonts as useExpoFonts } from 'expo-font';
import { useSyncExternalStore } from 'react';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Emitter } from './emitter';
import type { Unsubscribe } from './errors';
import { remember } from './remember';

export type ColorScheme = 'light' | 'dark';

export interface WindowSize {
  /** Points. */
  width: number;
  height: number;
  /** The user's text size, 1 for the usual one. */
  fontScale: number;
}

export interface Insets {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

const systemDark = window.matchMedia('(prefers-color-scheme: dark)');
const reducedMotion = window.matchMedia('(prefers-reduced-motion: reduce)');

const schemeChanged = new Emitter();
let forcedScheme: ColorScheme | null = null;

/** What an installed app's status bar takes: the tone of the pages below it. */
const STATUS_BAR_COLOR: Record<ColorScheme, string> = { light: '#F5F4F1', dark: '#121211' };

export function getColorScheme(): ColorScheme | null {
  return forcedScheme ?? (systemDark.matches ? 'dark' : 'light');
}

/** Forces the scheme for the whole app; null follows the system. */
export function setColorScheme(scheme: ColorScheme | null): void {
  const before = getColorScheme();
  forcedScheme = scheme;
  remember('scheme', scheme);
  if (getColorScheme() !== before) publishScheme();
}

export function useColorScheme(): ColorScheme | null {
  return useSyncExternalStore(schemeChanged.on, getColorScheme);
}

function publishScheme(): void {
  dressPage();
  schemeChanged.emit();
}

function dressPage(): void {
  const scheme = getColorScheme() ?? 'light';
  document.documentElement.style.colorScheme = scheme;
  const [first, ...others] = document.querySelectorAll<HTMLMetaElement>('meta[name="theme-color"]');
  // One entry without a media query: the page's own ones would go on following the system.
  for (const other of others) other.remove();
  const meta = first ?? document.head.appendChild(document.createElement('meta'));
  meta.name = 'theme-color';
  meta.removeAttribute('media');
  meta.content = STATUS_BAR_COLOR[scheme];
}

dressPage();
systemDark.addEventListener('change', () => {
  if (forcedScheme === null) publishScheme();
});

const windowChanged = new Emitter();
let windowSize: WindowSize | null = null;

export function useWindow(): WindowSize {
  return useSyncExternalStore(windowChanged.on, getWindow);
}

function getWindow(): WindowSize {
  windowSize ??= watchWindow();
  return windowSize;
}

function watchWindow(): WindowSize {
  // As wide as the user's text size makes one unit of the page's text, so it reports every change of it.
  const ruler = document.createElement('div');
  ruler.style.cssText =
    'position:fixed;visibility:hidden;pointer-events:none;height:0;width:calc(env(preferred-text-scale, 1) * 1rem)';
  document.body.appendChild(ruler);
  const measure = (): WindowSize => ({
    // The page's own size: the keyboard and a pinch leave it alone.
    width: document.documentElement.clientWidth,
    height: document.documentElement.clientHeight,
    fontScale: ruler.getBoundingClientRect().width / 16 || 1,
  });
  const update = () => {
    const next = measure();
    const now = windowSize;
    if (now && now.width === next.width && now.height === next.height && now.fontScale === next.fontScale)
      return;
    windowSize = next;
    windowChanged.emit();
  };
  window.addEventListener('resize', update);
  new ResizeObserver(update).observe(ruler);
  return measure();
}

/** Device pixels per point. */
export function pixelRatio(): number {
  return window.devicePixelRatio || 1;
}

export function useInsets(): Insets {
  return useSafeAreaInsets();
}

export async function isReduceMotion(): Promise<boolean> {
  return reducedMotion.matches;
}

export function onReduceMotion(listener: (on: boolean) => void): Unsubscribe {
  const report = () => listener(reducedMotion.matches);
  reducedMotion.addEventListener('change', report);
  return () => reducedMotion.removeEventListener('change', report);
}

/** A page has no launch screen of the system's to hold. */
export function keepSplash(): void {}

export async function hideSplash(): Promise<void> {}

export function useFonts(fonts: Record<string, number>): [loaded: boolean, error: Error | null] {
  return useExpoFonts(fonts);
}
