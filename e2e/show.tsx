import { ExpoRoot } from 'expo-router';
import { type ComponentType, type ReactNode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { AppStack } from '../src/components/screens/AppStack';
import { Surroundings } from '../src/components/screens/Surroundings';
import { useFonts } from '../src/platform/display';
import { FontFiles } from '../src/theme/fontFiles';

/** Draws this as the app's only screen, with what surrounds one there: texts, fonts, alerts, the way back. The services are up to the page: `provideRuntime`. */
export function show(screen: ReactNode): void {
  showScreens({ index: () => screen });
}

/** Draws screens by their paths; "index" is the first. */
export function showScreens(screens: Record<string, ComponentType>): void {
  const layout = { default: Layout, unstable_settings: { anchor: 'index' } };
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

function Layout() {
  const [loaded] = useFonts(FontFiles);
  return <Surroundings>{loaded ? <AppStack /> : null}</Surroundings>;
}

function Drawn({ children }: { children: ReactNode }) {
  useEffect(() => {
    globalThis.isStarted = true;
  }, []);
  return children;
}
