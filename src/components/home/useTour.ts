import { useEffect, useState } from 'react';
import { useNews, useRuntime } from '../../providers/runtime';
import {
  dismissLessonsInvite,
  isLessonsInviteDue,
  isTourOffered,
  markTourOffered,
  onTourRequest,
  takeTourRequest,
} from '../guide/lessonProgress';
import type { TourTry } from './tourSteps';

/** Where the running tour is. */
interface TourProgress {
  step: number;
  /** What the shown step asks to try. */
  asks: TourTry | null;
  tried: ReadonlySet<TourTry>;
}

export interface Tour {
  /** Null while no tour runs. */
  progress: TourProgress | null;
  isOffered: boolean;
  isLessonsInviteDue: boolean;
  /** The last tour ran to its end. */
  isFinished: boolean;
  /** Grows whenever what the tour points at may have moved. */
  layoutVersion: number;
  noteLayout(): void;
  noteTried(what: TourTry): void;
  setStep(step: number): void;
  /** The shown step asks to try something else, or nothing. */
  ask(what: TourTry | null): void;
  close(isFinished: boolean): void;
  answerInvite(yes: boolean): void;
  answerLessonsInvite(yes: boolean): void;
}

export interface TourInput {
  onStart(): void;
  /** Clears away what was tried, but for this. */
  tidy(asked: TourTry | null): void;
  openLessons(): void;
}

/** The tour of the home screen and the two invites, to it and to the lessons after it. */
export function useTour({ onStart, tidy, openLessons }: TourInput): Tour {
  const [progress, setProgress] = useState<TourProgress | null>(null);
  const [isOffered, setOffered] = useState(isTourOffered);
  const [isDue, setDue] = useState(isLessonsInviteDue);
  const [isFinished, setFinished] = useState(false);
  const [layoutVersion, setLayoutVersion] = useState(0);

  const start = () => {
    setOffered(true);
    tidy(null);
    onStart();
    setProgress({ step: 0, asks: null, tried: new Set() });
  };

  // The guide may ask before the car has a place on the map, which is what the tour is about.
  const [isRequested, setRequested] = useState(false);
  useEffect(() => onTourRequest(() => takeTourRequest() && setRequested(true)), []);
  const hasPosition = useNews(useRuntime().position, (before, now) => !before === !now) !== null;
  useEffect(() => {
    if (!isRequested || !hasPosition) return;
    setRequested(false);
    start();
  });

  const change = (part: Partial<TourProgress>) => setProgress(before => before && { ...before, ...part });
  return {
    progress,
    isOffered,
    isFinished,
    layoutVersion,
    isLessonsInviteDue: isDue,
    noteLayout: () => progress && setLayoutVersion(version => version + 1),
    noteTried: what => progress && change({ tried: new Set([...progress.tried, what]) }),
    setStep: step => change({ step }),
    ask(asks) {
      change({ asks });
      tidy(asks);
    },
    close(isFinished) {
      setFinished(isFinished);
      if (isFinished) setDue(isLessonsInviteDue());
      setProgress(null);
      tidy(null);
    },
    answerInvite(yes) {
      markTourOffered();
      setOffered(true);
      if (yes) start();
    },
    answerLessonsInvite(yes) {
      setDue(false);
      if (yes) openLessons();
      else dismissLessonsInvite();
    },
  };
}
