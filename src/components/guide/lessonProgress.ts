import { Emitter } from '../../platform/emitter';
import { getText, setText } from '../../platform/keyValue';
import { observable } from '../../platform/observable';
import type { Screens } from '../../platform/screens';
import { flag } from '../../services/settings/preferences';
import { AVAILABLE_LESSONS, type LessonEntry } from './lessonCatalog';

const DONE = 'guide.done';
const INVITES_DECLINED = 'guide.lessons-invite-dismissed';
/** Who said no so often is not asked again. */
const MAX_INVITES = 3;

const done = observable(loadDone());

/** The ids of the finished lessons, in the order they were finished. */
export const { get: lessonsDone, useValue: useLessonsDone } = done;

function loadDone(): ReadonlySet<string> {
  try {
    const stored: unknown = JSON.parse(getText(DONE) ?? '[]');
    return new Set(Array.isArray(stored) ? stored.filter(id => typeof id === 'string') : []);
  } catch {
    return new Set();
  }
}

export function markLessonDone(id: string): void {
  if (lessonsDone().has(id)) return;
  const next = new Set([...lessonsDone(), id]);
  try {
    setText(DONE, JSON.stringify([...next]));
  } catch (error) {
    // The driver goes on to the next lesson all the same.
    console.warn('the lesson counts as finished until the app closes', error);
  }
  done.set(next);
}

/** The first lesson that isn't finished; once all are, the first. */
export function nextLesson(finished = lessonsDone()): LessonEntry {
  return AVAILABLE_LESSONS.find(({ id }) => !finished.has(id)) ?? AVAILABLE_LESSONS[0];
}

/** Opens the next lesson with the guide below it. */
export function openLessons({ push }: Pick<Screens, 'push'>): void {
  push('/guide');
  push('/guide/lesson', { id: nextLesson().id });
}

// Better no tour at all than the same offer at every start.
export const { isSet: isTourOffered, set: markTourOffered } = flag('guide.tour-offered', true);

export function isLessonsInviteDue(): boolean {
  try {
    return lessonsDone().size === 0 && Number(getText(INVITES_DECLINED)) < MAX_INVITES;
  } catch {
    return false;
  }
}

export function dismissLessonsInvite(): void {
  const declined = Number(getText(INVITES_DECLINED)) || 0;
  setText(INVITES_DECLINED, String(declined + 1));
}

const tour = { isRequested: false, requested: new Emitter() };

/** Asks the home screen to run the map tour, now or as soon as it is there. */
export function requestTour(): void {
  tour.isRequested = true;
  tour.requested.emit();
}

/** True once for each request. */
export function takeTourRequest(): boolean {
  const { isRequested } = tour;
  tour.isRequested = false;
  return isRequested;
}

export const onTourRequest = tour.requested.on;
