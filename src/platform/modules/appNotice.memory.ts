/*
 * Holds a replaceable notice module, null until `fake.set` gives one.
 */
import type { AppNotice } from './appNotice';

export type { AppNotice };

export let appNotice: AppNotice | null = null;

export const fake = {
  set(module: AppNotice | null): void {
    appNotice = module;
  },
};
