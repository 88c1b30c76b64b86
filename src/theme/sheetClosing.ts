import { observable } from '../platform/observable';

/** Tells the whole app whether a sheet is on its way out, so that what it covers can come back with it. */
export const { set: setSheetClosing, useValue: useSheetClosing } = observable(false);
