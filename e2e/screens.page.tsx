// A stack of screens that tell which one is in front.
import { useRoute } from 'expo-router';
import { useState } from 'react';
import {
  type Screens,
  useBackSteps,
  useClosed,
  useFocusEvents,
  useParams,
  useScreens,
  useSystemBack,
} from '../src/platform/screens';
import { showScreens } from './show';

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
  const [step, setStep] = useState(0);
  useBackSteps(step, () => setStep(stack.stays ? step : step - 1));
  useFocusEvents({
    onFocus() {
      stack.step = setStep;
    },
  });
  return `${name} ${step}`;
}

declare global {
  var stack: {
    /** The screen in front with its parameter, and what it can do. */
    shown: string;
    front: Screens;
    closed: string[];
    /** Leads the screen in front to one of its own steps. */
    step(step: number): void;
    /** The back key leads to no other step or screen. */
    stays: boolean;
  };
}

globalThis.stack = { shown: '', closed: [], stays: false } as unknown as typeof stack;
showScreens({ index: Screen, one: Screen, two: Screen, three: Screen });
