import type { Unsubscribe } from './emitter';

const callers = new Set<object>();

export function keepAwake(): Unsubscribe {
  const caller = {};
  callers.add(caller);
  return () => {
    callers.delete(caller);
  };
}

export const fake = {
  isAwake: () => callers.size > 0,
  reset: () => callers.clear(),
};
