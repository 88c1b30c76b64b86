import { isReduceMotion, onReduceMotion } from '../platform/display';
import { observable } from '../platform/observable';

const reduced = observable(false);

/** Whether the user asked the system for less motion; false until it has answered. */
export const useReduceMotion = reduced.useValue;

onReduceMotion(reduced.set);
isReduceMotion().then(reduced.set, error => console.warn('reduced motion is unknown', error));
