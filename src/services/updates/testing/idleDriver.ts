import { observable } from '../../../platform/observable';
import { fakeSource } from '../../testing/fakeSource';
import type { UpdateActivity } from '../updateCenter';

/** Nothing that an update could disturb: no trip, no route, and a car that stands. */
export function idleDriver() {
  return {
    recorder: fakeSource<ReturnType<UpdateActivity['recorder']['getSnapshot']>>({ state: 'idle' }),
    routes: fakeSource<object | null>(null),
    link: fakeSource({ link: 'idle' as const }),
    position: fakeSource({ source: 'fused' as const, speedMps: 0 }),
    carScreen: observable(false),
  };
}
