import type { CarKind, CarScreen } from './carScreen';

export type * from './carScreen';

export let androidAuto: CarScreen | null = null;
export let carPlay: CarScreen | null = null;
export let openCarScreen: ((kind: CarKind) => void) | null = null;

export const fake = {
  set(modules: {
    androidAuto?: CarScreen | null;
    carPlay?: CarScreen | null;
    openCarScreen?: typeof openCarScreen;
  }): void {
    if (modules.androidAuto !== undefined) androidAuto = modules.androidAuto;
    if (modules.carPlay !== undefined) carPlay = modules.carPlay;
    if (modules.openCarScreen !== undefined) openCarScreen = modules.openCarScreen;
  },
};
