import { openCarWindow } from '../carWindow';
import type { CarScreen } from './carScreenTypes';
import { type CarKind, CarStandIn } from './carStandIn';

export type * from './carScreenTypes';
export type { CarHeadUnitProps, CarKind, CarShown } from './carStandIn';

// No car shows a page, but where there is room a second window plays one.
const standIns = openCarWindow && {
  androidAuto: new CarStandIn('androidAuto'),
  carPlay: new CarStandIn('carPlay'),
};

export const androidAuto: CarScreen | null = standIns?.androidAuto ?? null;
export const carPlay: CarScreen | null = standIns?.carPlay ?? null;

/** Opens a window that plays a car's screen, within a tap; null where there is no room for one. */
export const openCarScreen: ((kind: CarKind) => void) | null = standIns && open;

function open(kind: CarKind): void {
  // A phone is in one car at a time.
  standIns?.[kind === 'carPlay' ? 'androidAuto' : 'carPlay'].close();
  standIns?.[kind].open();
}
