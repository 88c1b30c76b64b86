/*
 * Lists the guide's lessons in groups and flattens them into one sequence. The position in that
 * sequence decides a lesson's number, its successor and which unfinished one is offered first.
 */
import type { TextKey } from '../../i18n/strings';

/**
 * An id also has to be entered in a group below: the lesson screen looks it up there, and the
 * compiler doesn't notice a missing entry.
 */
export type LessonId = 'before' | 'dot' | 'place' | 'car' | 'jamming' | 'route' | 'voice' | 'maps';

export interface LessonEntry {
  id: LessonId;
  title: TextKey;
  sub: TextKey;
}

interface LessonGroup {
  title: TextKey;
  lessons: readonly LessonEntry[];
}

/**
 * Moving a lesson or a group changes the order of the whole guide.
 */
export const AVAILABLE_GROUPS: readonly LessonGroup[] = [
  {
    title: 'guideGroupStart',
    lessons: [
      { id: 'before', title: 'lessonBeforeTitle', sub: 'lessonBeforeSub' },
      { id: 'dot', title: 'lessonDotTitle', sub: 'lessonDotSub' },
      { id: 'place', title: 'lessonPlaceTitle', sub: 'lessonPlaceSub' },
      { id: 'car', title: 'lessonCarTitle', sub: 'lessonCarSub' },
    ],
  },
  {
    title: 'guideGroupGpsFails',
    lessons: [{ id: 'jamming', title: 'lessonJammingTitle', sub: 'lessonJammingSub' }],
  },
  {
    title: 'guideGroupRoutes',
    lessons: [
      { id: 'route', title: 'lessonRouteTitle', sub: 'lessonRouteSub' },
      { id: 'voice', title: 'lessonVoiceTitle', sub: 'lessonVoiceSub' },
    ],
  },
  { title: 'guideGroupMaps', lessons: [{ id: 'maps', title: 'lessonMapsTitle', sub: 'lessonMapsSub' }] },
];

/** In the order in which the guide leads through them. */
export const AVAILABLE_LESSONS: readonly LessonEntry[] = AVAILABLE_GROUPS.flatMap(({ lessons }) => lessons);
