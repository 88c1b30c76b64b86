import type { CarKind, CarScreen } from './carScreen';

export type * from './carScreen';

export let androidAuto: CarScreen | null = null;
export let carPlay: CarScreen | null = null;
export const openCarScreen: ((kind: CarKind) => void) | null = null;

export const fake = {
  set(modules: { androidAuto?: CarScreen | null; carPlay?: CarScreen | null }): void {
    if (modules.androidAuto !== undefined) androidAuto = modules.androidAuto;
    if (modules.carPlay !== undefined) carPlay = modules.carPlay;
  },
};
