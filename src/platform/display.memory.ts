import { useSyncExternalStore } from 'react';
import type { ColorScheme, Insets, WindowSize } from './display';
import { Emitter, type Unsubscribe } from './emitter';

export type { ColorScheme, Insets, WindowSize };

const PHONE: WindowSize = { width: 390, height: 844, fontScale: 1 };
const NO_INSETS: Insets = { top: 0, right: 0, bottom: 0, left: 0 };

const changed = new Emitter();
const reduceMotionChanged = new Emitter<[boolean]>();
let system: ColorScheme | null = 'light';
let forced: ColorScheme | null = null;
let windowSize = PHONE;
let insets = NO_INSETS;
let reduceMotion = false;
let fonts: [boolean, Error | null] = [true, null];

export const getColorScheme = (): ColorScheme | null => forced ?? system;

export function setColorScheme(scheme: ColorScheme | null): void {
  fake.calls.push(['setColorScheme', scheme]);
  forced = scheme;
  changed.emit();
}

export const useColorScheme = () => useSyncExternalStore(changed.on, getColorScheme, getColorScheme);

const getWindow = () => windowSize;
export const useWindow = () => useSyncExternalStore(changed.on, getWindow, getWindow);

const getInsets = () => insets;
export const useInsets = () => useSyncExternalStore(changed.on, getInsets, getInsets);

export const pixelRatio = () => 2;

export const isReduceMotion = async () => reduceMotion;

export const onReduceMotion = (listener: (on: boolean) => void): Unsubscribe =>
  reduceMotionChanged.on(listener);

export function keepSplash(): void {
  fake.calls.push(['keepSplash']);
}

export async function hideSplash(): Promise<void> {
  fake.calls.push(['hideSplash']);
}

export const splashWordmark: Record<ColorScheme, string> = { light: 'light.svg', dark: 'dark.svg' };

export const useFonts = (_fonts: Record<string, number>) => fonts;

export const fake = {
  calls: [] as unknown[][],
  setSystemScheme(scheme: ColorScheme | null): void {
    system = scheme;
    changed.emit();
  },
  setWindow(size: Partial<WindowSize>): void {
    windowSize = { ...windowSize, ...size };
    changed.emit();
  },
  setInsets(next: Partial<Insets>): void {
    insets = { ...insets, ...next };
    changed.emit();
  },
  setReduceMotion(on: boolean): void {
    reduceMotion = on;
    reduceMotionChanged.emit(on);
  },
  setFonts(loaded: boolean, error: Error | null = null): void {
    fonts = [loaded, error];
    changed.emit();
  },
  reset(): void {
    fake.calls = [];
    system = 'light';
    forced = null;
    windowSize = PHONE;
    insets = NO_INSETS;
    reduceMotion = false;
    fonts = [true, null];
    changed.emit();
  },
};
