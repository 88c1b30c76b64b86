// A page with a stack of screens and nothing else of the app, driven by the tests.
import { ExpoRoot, Stack, useRoute } from 'expo-router';
import { useEffect, useState } from 'react';
import { createRoot } from 'react-dom/client';
import {
  type Screens,
  useClosed,
  useFocusEvents,
  useParams,
  useScreens,
  useSystemBack,
} from '../src/platform/screens';

function Screen() {
  const { name } = useRoute();
  const screens = useScreens();
  const { by } = useParams();
  useFocusEvents({
    onFocus() {
      stack.front = screens;
      stack.shown = [name, by].join(' ').trim();
    },
  });
  useClosed(() => stack.closed.push(name));
  useSystemBack(() => stack.stays);
  return name;
}

/** Empty at first, like the app's own while its fonts load. */
function Layout() {
  const [loaded, setLoaded] = useState(false);
  useEffect(() => setLoaded(true), []);
  return loaded ? <Stack /> : null;
}

const routes: Record<string, object> = {
  './_layout.tsx': { default: Layout, unstable_settings: { anchor: 'index' } },
};
for (const name of ['index', 'one', 'two', 'three']) routes[`./${name}.tsx`] = { default: Screen };

const context = Object.assign((file: string) => routes[file], {
  keys: () => Object.keys(routes),
  resolve: (file: string) => file,
  id: 'screens',
});

declare global {
  var stack: {
    /** The screen in front with its parameter, and what it can do. */
    shown: string;
    front: Screens;
    closed: string[];
    /** The screens consume the system's back key. */
    stays: boolean;
  };
}

globalThis.stack = { shown: '', closed: [], stays: false } as unknown as typeof stack;
createRoot(document.querySelector('#root')!).render(<ExpoRoot context={context} />);
