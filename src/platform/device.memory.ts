import { useSyncExternalStore } from 'react';
import type { Device, Locale } from './device';
import { Emitter } from './emitter';

export type { Device, Locale };

const PHONE: Device = {
  real: true,
  modelId: 'test-phone',
  modelName: 'Test phone',
  manufacturer: 'Test',
  os: 'Android',
  osVersion: '14',
  apiLevel: 34,
  blurs: true,
  turnsMap: false,
};

const localesChanged = new Emitter();
let locales: Locale[] = [{ languageCode: 'uk' }];
let extras: Record<string, unknown> = {};

export const device: Device = { ...PHONE };

export const build = {
  version: '1.0.0' as string | null,
  commit: 'test',
  platform: 'android' as 'android' | 'ios' | 'web',
  extra: (key: string): unknown => extras[key],
};

export const nativeBuildNumber = async (): Promise<string | null> => '1';

export const getLocales = () => locales;

export const useLocales = () => useSyncExternalStore(localesChanged.on, getLocales, getLocales);

export const fake = {
  setDevice(change: Partial<Device>): void {
    Object.assign(device, change);
  },
  setPlatform(platform: typeof build.platform): void {
    build.platform = platform;
  },
  setExtras(next: Record<string, unknown>): void {
    extras = next;
  },
  setLanguages(...languages: (string | null)[]): void {
    locales = languages.map(languageCode => ({ languageCode }));
    localesChanged.emit();
  },
  reset(): void {
    Object.assign(device, PHONE);
    build.platform = 'android';
    extras = {};
    fake.setLanguages('uk');
  },
};
