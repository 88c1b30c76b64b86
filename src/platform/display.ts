import { useFonts as useExpoFonts } from 'expo-font';
import { useContext, useSyncExternalStore } from 'react';
import { Emitter, type Unsubscribe } from './emitter';
import { remember } from './remember';
import { type Insets, spaceOf, WindowContext, type WindowSize } from './windowSpace';

export type { Insets, WindowSize };

export type ColorScheme = 'light' | 'dark';

const systemDark = window.matchMedia('(prefers-color-scheme: dark)');
const reducedMotion = window.matchMedia('(prefers-reduced-motion: reduce)');

/** As its last event told: asked between a change and its event, the query would keep that event to itself. */
let isSystemDark = systemDark.matches;
const schemeChanged = new Emitter();
let forcedScheme: ColorScheme | null = null;

/** What an installed app's status bar takes: the tone of the pages below it. */
const STATUS_BAR_COLOR: Record<ColorScheme, string> = { light: '#F5F4F1', dark: '#121211' };

export function getColorScheme(): ColorScheme | null {
  return forcedScheme ?? (isSystemDark ? 'dark' : 'light');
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
systemDark.addEventListener('change', ({ matches }) => {
  isSystemDark = matches;
  if (forcedScheme === null) publishScheme();
});

/** The size of the window in which the component is drawn, which may be the car's. */
export function useWindow(): WindowSize {
  const { onChange, getSize } = spaceOf(useContext(WindowContext));
  return useSyncExternalStore(onChange, getSize);
}

/** Device pixels per point. */
export function pixelRatio(): number {
  return window.devicePixelRatio || 1;
}

/** The insets of the window in which the component is drawn. */
export function useInsets(): Insets {
  const { onChange, getInsets } = spaceOf(useContext(WindowContext));
  return useSyncExternalStore(onChange, getInsets);
}

export async function isReduceMotion(): Promise<boolean> {
  return reducedMotion.matches;
}

export function onReduceMotion(listener: (on: boolean) => void): Unsubscribe {
  const report = () => listener(reducedMotion.matches);
  reducedMotion.addEventListener('change', report);
  return () => reducedMotion.removeEventListener('change', report);
}

/** Call it before anything is drawn: otherwise the page's launch screen goes by itself when there is something to see. */
export function keepSplash(): void {
  document.querySelector('#launch')?.classList.add('kept');
}

export async function hideSplash(): Promise<void> {
  document.querySelector('#launch')?.remove();
}

/** The app's name as the launch screen shows it, which has the only drawing. */
export const splashWordmark: Record<ColorScheme, string> = {
  light: wordmark('#1D1C1A'),
  dark: wordmark('#F2F0EC'),
};

function wordmark(color: string): string {
  const shape = document.querySelector('#launch path')?.getAttribute('d') ?? '';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 160"><path fill="${color}" d="${shape}"/></svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

export function useFonts(fonts: Record<string, number>): [loaded: boolean, error: Error | null] {
  return useExpoFonts(fonts);
}
