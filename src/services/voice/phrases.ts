import { LANGUAGES, type Language } from '../../i18n/languages';
import type { Translate } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import type { Maneuver, ManeuverKind } from '../routing/maneuver';
import type { Announcement } from './announcer';
import { MANEUVER_TEXT, maneuverInstruction } from './maneuverTexts';
import { SPOKEN_DISTANCES_M } from './spokenDistances';

export interface VoicePhrase {
  /** Names the clip that says it. */
  id: string;
  /** What the system voice reads. */
  text: string;
}

const ROUNDABOUT_EXITS = 6;

const SINGLE_PHRASES = {
  replanned: 'sayReplanned',
  arrived: 'arrived',
  'stop-reached': 'sayAtStop',
  'stop-passed': 'sayStopPassed',
  'place-car': 'sayPlaceCar',
  camera: 'sayCamera',
  'camera-slow-down': 'sayCameraSlowDown',
} as const satisfies Record<string, TextKey>;

function single(id: keyof typeof SINGLE_PHRASES, t: Translate): VoicePhrase {
  return { id, text: t(SINGLE_PHRASES[id]) };
}

export const cameraPhrase = (t: Translate, slowDown: boolean) =>
  single(slowDown ? 'camera-slow-down' : 'camera', t);
export const placeCarPhrase = (t: Translate) => single('place-car', t);
export const stopReachedPhrase = (t: Translate) => single('stop-reached', t);
export const stopPassedPhrase = (t: Translate) => single('stop-passed', t);

/** What an announcement says, in speaking order. */
export function announcementPhrases(
  announcement: Announcement,
  t: Translate,
  language: Language,
): VoicePhrase[] {
  if (announcement.kind === 'lost') return [lost(t)];
  if (announcement.kind !== 'maneuver') return [single(announcement.kind, t)];
  const { stage, maneuver, distanceM, thenManeuver } = announcement;
  if (stage === 'prepare') return [ahead(maneuver, distanceM, t, language)];
  if (stage === 'following') return [following(maneuver, t, language)];
  return thenManeuver ? [now(maneuver, t), following(thenManeuver, t, language)] : [now(maneuver, t)];
}

/** The turns ahead aren't told for now. */
function lost(t: Translate): VoicePhrase {
  return { id: 'lost', text: `${t('routeUnsure')}. ${t('routeUnsureSigns')}` };
}

/** Every phrase that has a clip. */
export function recordedPhrases(t: Translate, language: Language): VoicePhrase[] {
  const singles = Object.keys(SINGLE_PHRASES) as (keyof typeof SINGLE_PHRASES)[];
  return [
    ...singles.map(id => single(id, t)),
    lost(t),
    ...RECORDED_MANEUVERS.map(maneuver => now(maneuver, t)),
    ...RECORDED_MANEUVERS.map(maneuver => following(maneuver, t, language)),
    following(sample('arrive'), t, language),
    ...SPOKEN_DISTANCES_M.flatMap(distanceM =>
      RECORDED_MANEUVERS.map(maneuver => ahead(maneuver, distanceM, t, language)),
    ),
  ];
}

function now(maneuver: Maneuver, t: Translate): VoicePhrase {
  const { id, text } = instruction(maneuver, t);
  return { id: `now-${id}`, text };
}

function following(maneuver: Maneuver, t: Translate, language: Language): VoicePhrase {
  if (maneuver.kind === 'arrive') return { id: 'then-arrive', text: t('sayThenArrive') };
  const { id, text } = instruction(maneuver, t);
  return { id: `then-${id}`, text: `${t('thenManeuver')} ${withinSentence(text, language)}` };
}

function ahead(maneuver: Maneuver, distanceM: number, t: Translate, language: Language): VoicePhrase {
  const { id, text } = instruction(maneuver, t);
  const distance = wordAt(t('sayDistances'), SPOKEN_DISTANCES_M.indexOf(distanceM));
  const way = fill(t('sayIn'), { d: distance ?? fill(t('sayMetres'), { n: distanceM }) });
  return { id: `ahead-${distanceM}-${id}`, text: `${way}, ${withinSentence(text, language)}` };
}

function instruction(maneuver: Maneuver, t: Translate): VoicePhrase {
  const { kind, side, exit = 1 } = maneuver;
  if (kind === 'stop') return { id: side ? `stop-${side}` : 'stop', text: maneuverInstruction(maneuver, t) };
  if (kind !== 'roundabout') return { id: kind, text: t(MANEUVER_TEXT[kind]) };
  const nth = wordAt(t('sayOrdinals'), exit - 1);
  // Beyond the counted exits it says what the banner shows.
  const text = nth ? fill(t('sayRoundabout'), { nth }) : maneuverInstruction(maneuver, t);
  return { id: `roundabout-${exit}`, text };
}

/** One word of a list with bars between. */
function wordAt(list: string, index: number): string | undefined {
  return list.split('|')[index];
}

function withinSentence(text: string, language: Language): string {
  return text.charAt(0).toLocaleLowerCase(LANGUAGES[language].speechTag) + text.slice(1);
}

function sample(kind: ManeuverKind, more: Partial<Maneuver> = {}): Maneuver {
  return { kind, atM: 0, lat: 0, lon: 0, turnRad: 0, ...more };
}

/** One maneuver for each instruction that is recorded. */
const RECORDED_MANEUVERS: readonly Maneuver[] = [
  sample('slight-left'),
  sample('slight-right'),
  sample('left'),
  sample('right'),
  sample('sharp-left'),
  sample('sharp-right'),
  sample('keep-left'),
  sample('keep-right'),
  sample('u-turn'),
  ...Array.from({ length: ROUNDABOUT_EXITS }, (_, before) => sample('roundabout', { exit: before + 1 })),
  sample('stop', { side: 'left' }),
  sample('stop', { side: 'right' }),
  sample('stop'),
];
