/*
 * Picks the component for a lesson id from a fixed table and renders it without props, so each
 * lesson body has to get what it needs from hooks and contexts.
 */
import type { ComponentType } from 'react';
import type { LessonId } from './lessonCatalog';
import { LessonBefore } from './lessons/LessonBefore';
import { LessonCar } from './lessons/LessonCar';
import { LessonDot } from './lessons/LessonDot';
import { LessonJamming } from './lessons/LessonJamming';
import { LessonMaps } from './lessons/LessonMaps';
import { LessonPlace } from './lessons/LessonPlace';
import { LessonRoute } from './lessons/LessonRoute';
import { LessonVoice } from './lessons/LessonVoice';

/**
 * Typed over the whole union, so an id added there without a body here fails to compile.
 */
const BODIES: Record<LessonId, ComponentType> = {
  before: LessonBefore,
  dot: LessonDot,
  place: LessonPlace,
  car: LessonCar,
  jamming: LessonJamming,
  route: LessonRoute,
  voice: LessonVoice,
  maps: LessonMaps,
};

export function LessonBody({ id }: { id: LessonId }) {
  const Body = BODIES[id];
  return <Body />;
}
