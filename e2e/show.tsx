import { ExpoRoot } from 'expo-router';
import { type ComponentType, type ReactNode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import * as layout from '../src/routes/_layout';

/** Draws this as the app's only screen, with all that surrounds one there: texts, fonts, alerts, the way back. */
export function show(screen: ReactNode): void {
  showScreens({ index: () => screen });
}

/** Draws screens by their paths; "index" is the first. */
export function showScreens(screens: Record<string, ComponentType>): void {
  const files: Record<string, object> = { './_layout.tsx': layout };
  for (const [path, Screen] of Object.entries(screens)) {
    files[`./${path}.tsx`] = { default: () => <Drawn>{<Screen />}</Drawn> };
  }
  const context = Object.assign((file: string) => files[file], {
    keys: () => Object.keys(files),
    resolve: (file: string) => file,
    id: 'screens',
  });
  globalThis.isStarted = false;
  createRoot(document.querySelector('#root')!).render(<ExpoRoot context={context} />);
}

function Drawn({ children }: { children: ReactNode }) {
  useEffect(() => {
    globalThis.isStarted = true;
  }, []);
  return children;
}
