/*
 * Lists the available lessons by group, with the progress so far, a card that starts the tour and
 * a card that leads to the next lesson. The set of finished lessons drives the screen: the count,
 * the next lesson and the ticks are all derived from it while rendering, and nothing is stored
 * here. Lessons open as a screen of their own by id, while the tour is requested and then all
 * screens are dismissed.
 */
import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { useScreens } from '../../platform/screens';
import { ScreenAction, ScreenLink } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { ScreenContent } from '../../theme/page';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { AVAILABLE_GROUPS, AVAILABLE_LESSONS, type LessonEntry } from './lessonCatalog';
import { markTourOffered, nextLesson, requestTour, useLessonsDone } from './lessonProgress';

/** The guide's table of contents. */
export function GuideScreen() {
  const { t } = useT();
  const { text2 } = usePalette();
  const { push } = useScreens();
  const finished = useLessonsDone();
  // Counts through the available lessons instead of taking the size of the set, so an id that
  // isn't available adds nothing. With three ids finished, one of them not available, done is 2,
  // and it can't exceed total.
  const done = AVAILABLE_LESSONS.filter(({ id }) => finished.has(id)).length;
  const total = AVAILABLE_LESSONS.length;
  const open = ({ id }: LessonEntry) => push('/guide/lesson', { id });
  // Worked out on every render, but used only while done is below total, so no lesson is offered
  // once all are finished.
  const next = nextLesson(finished);
  // The practice card's label follows done: at 0 it invites to start, and from 1 up to total - 1
  // it names the next lesson. At total the card goes away, while the rows still open finished
  // lessons again.
  return (
    <ScreenContent title={t('guideTitle')}>
      <T size={13} color={text2}>
        {fill(t('guideProgress'), { done, total })}
      </T>
      <TourCard />
      {done < total ? (
        <PractiseCard
          label={done === 0 ? t('lessonsInviteStart') : fill(t('guideContinue'), { title: t(next.title) })}
          onPress={() => open(next)}
        />
      ) : null}
      {AVAILABLE_GROUPS.map(({ title, lessons }) => (
        <ScreenSection key={title} title={t(title)}>
          {lessons.map(lesson => (
            <LessonRow
              key={lesson.id}
              lesson={lesson}
              isDone={finished.has(lesson.id)}
              onPress={() => open(lesson)}
            />
          ))}
        </ScreenSection>
      ))}
      <ScreenLink label={t('guideReplayOnboarding')} onPress={() => push('/onboarding')} />
    </ScreenContent>
  );
}

/** Runs the tour on the home screen. */
function TourCard() {
  const { t } = useT();
  const { accent, onAccent } = usePalette();
  const { dismissAll } = useScreens();
  // Starting the tour from here also marks it as offered. The request is made before the screens
  // are dismissed, so that call has already run when the home screen comes back into view.
  const start = () => {
    markTourOffered();
    requestTour();
    dismissAll();
  };
  return (
    <PressableFeedback role="button" onPress={start} style={[styles.tour, { backgroundColor: accent }]}>
      <View style={styles.tourTexts}>
        <T w="semibold" size={12} color={onAccent} style={styles.kicker}>
          {t('guideTourKicker')}
        </T>
        <T w="semibold" size={18} color={onAccent}>
          {t('guideTourTitle')}
        </T>
        <T size={13} color={onAccent} style={styles.tourBody}>
          {t('guideTourBody')}
        </T>
      </View>
      <View style={[styles.play, { backgroundColor: onAccent }]}>
        <Icon name="play_arrow" size={20} color={accent} />
      </View>
    </PressableFeedback>
  );
}

/**
 * The choice of lesson stays with the caller, which takes the label and the action from the same
 * next lesson; keep the two in step.
 */
function PractiseCard({ label, onPress }: { label: string; onPress(): void }) {
  const { t } = useT();
  const { groupBg, text2 } = usePalette();
  return (
    <View style={[styles.practise, { backgroundColor: groupBg }]}>
      <T w="semibold" size={17}>
        {t('lessonsInviteTitle')}
      </T>
      <T size={14} color={text2} style={styles.practiseBody}>
        {t('lessonsInviteBody')}
      </T>
      <ScreenAction label={label} onPress={onPress} />
    </View>
  );
}

interface LessonRowProps {
  /**
   * Must be the very object that stands in AVAILABLE_LESSONS, because the row looks up its number
   * by identity.
   */
  lesson: LessonEntry;
  isDone: boolean;
  onPress(): void;
}

function LessonRow({ lesson, isDone, onPress }: LessonRowProps) {
  const { t } = useT();
  const { ok, surface, text2 } = usePalette();
  // Gives the check mark a spoken label, as an icon has no text of its own. It is spread only when
  // the lesson is done; spreading false adds no props, so the number of an open lesson is left as
  // plain text.
  const tick = { role: 'img', 'aria-label': t('obDone') } as const;
  // The number is the lesson's place among all available lessons, not within its group: if the
  // first group has 3, the second starts at 4. A copy of a lesson object would not be found, and
  // indexOf's -1 would show as 0.
  return (
    <PressableFeedback look="row" role="button" onPress={onPress} style={styles.row}>
      <View {...(isDone && tick)} style={[styles.badge, { backgroundColor: isDone ? ok.c : surface }]}>
        {isDone ? (
          <Icon name="check" size={15} color={ok.fg} />
        ) : (
          <T w="semibold" size={13} color={text2}>
            {AVAILABLE_LESSONS.indexOf(lesson) + 1}
          </T>
        )}
      </View>
      <View style={styles.rowTexts}>
        <T w="medium">{t(lesson.title)}</T>
        <T size={13} color={text2}>
          {t(lesson.sub)}
        </T>
      </View>
      <Icon name="chevron_right" size={14} color={text2} />
    </PressableFeedback>
  );
}

/**
 * Shared by the two round shapes below. With "as const" the values keep their literal types, which
 * the style types ask for.
 */
const centred = { alignItems: 'center', justifyContent: 'center' } as const;

/**
 * A circle needs a radius of half its side: 24 for the play button's 48, and 15 for the badge's
 * 30. Change each pair together.
 */
const styles = StyleSheet.create({
  tour: { flexDirection: 'row', alignItems: 'center', gap: 14, padding: 18, borderRadius: Radius.rL },
  tourTexts: { flex: 1, gap: 4 },
  kicker: { letterSpacing: 0.4, opacity: 0.85 },
  tourBody: { opacity: 0.9 },
  play: { ...centred, width: 48, height: 48, borderRadius: 24 },
  practise: { gap: 10, padding: 18, borderRadius: Radius.rL },
  practiseBody: { lineHeight: 20 },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 64, paddingVertical: 10 },
  badge: { ...centred, width: 30, height: 30, borderRadius: 15 },
  rowTexts: { flex: 1, gap: 2 },
});
