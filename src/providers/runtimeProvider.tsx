import { type ReactNode, useEffect } from 'react';
import { onAppState } from '../platform/appState';
import { getRuntime } from '../services/runtime/appRuntime';
import { tryAutoConnect } from '../services/runtime/autoConnect';

/** Looks for the car whenever the driver opens the app. */
export function RuntimeProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    const { recorder } = getRuntime();
    tryAutoConnect();
    return onAppState(state => {
      recorder.note(`app ${state}`);
      if (state === 'active') tryAutoConnect();
    });
  }, []);
  return children;
}
