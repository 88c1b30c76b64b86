/*
 * Shows the lesson named by the route's id and leads on from it. The lesson body reports upward
 * through two contexts: one setter receives the next unseen tab, the other stops the page from
 * scrolling. While a tab is on offer, the main button goes there and finishing shrinks to a link;
 * without one, the main button finishes the lesson.
 */
import { useRef, useState } from 'react';
import { type ScrollView, StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { useParams, useScreens } from '../../platform/screens';
import { ScreenAction, ScreenLink } from '../../theme/buttons';
import { ScreenContent } from '../../theme/page';
import { T } from '../../theme/text';
import { useInstead } from '../screens/useInstead';
import { NextTabContext, type NextTabOffer, ScrollLockContext } from './kit/lessonPage';
import { LessonBody } from './LessonBody';
import { AVAILABLE_LESSONS } from './lessonCatalog';
import { markLessonDone } from './lessonProgress';

/** Stays free above the tabs when the page moves to them. */
const ABOVE_TABS = 12;

/** One lesson, and the way through its tabs to the next. */
export function LessonScreen() {
  const { t } = useT();
  const { id } = useParams();
  const { setParams, back } = useScreens();
  const page = useRef<ScrollView>(null);
  const [scrollLocked, setScrollLocked] = useState(false);
  const [nextTab, setNextTab] = useState<NextTabOffer | null>(null);

  // An unknown or absent id gives -1. The hook below has to run before the early return, since
  // React needs the same hooks at every render.
  const index = AVAILABLE_LESSONS.findIndex(lesson => lesson.id === id);
  useInstead(index < 0 ? '/guide' : null);
  if (index < 0) return <ScreenContent title={t('guideTitle')} />;
  const lesson = AVAILABLE_LESSONS[index];
  // Undefined after the last lesson, which both the finishing step and its label rely on.
  const next = AVAILABLE_LESSONS[index + 1];

  // Progress is recorded first, then the same screen gets the next id, or closes after the last
  // lesson.
  const finish = () => {
    markLessonDone(lesson.id);
    if (next) setParams({ id: next.id });
    else back();
  };
  // The last lesson gets the closing label even if some of its tabs are still unseen.
  const finishLabel = next
    ? fill(t(nextTab ? 'guideSkipTo' : 'guideNextLesson'), { title: t(next.title) })
    : t('guideAllDone');
  // With y at 200 the page scrolls to 188; with y at 5 the result would be negative, so it stops
  // at 0.
  const showTab = ({ show, y }: NextTabOffer) => {
    show();
    page.current?.scrollTo({ y: Math.max(0, y - ABOVE_TABS), animated: true });
  };
  // The key changes with the lesson, so the content is mounted anew and no tab or choice of the
  // last lesson carries over.
  return (
    <ScreenContent
      key={lesson.id}
      title={fill(t('guideLessonOf'), { n: index + 1, total: AVAILABLE_LESSONS.length })}
      scrollEnabled={!scrollLocked}
      scrollRef={page}
    >
      <T w="semibold" size={26} style={styles.title}>
        {t(lesson.title)}
      </T>
      <NextTabContext value={setNextTab}>
        <ScrollLockContext value={setScrollLocked}>
          <LessonBody id={lesson.id} />
        </ScrollLockContext>
      </NextTabContext>
      {nextTab ? (
        <View style={styles.ways}>
          <ScreenAction
            label={fill(t('guideNextLesson'), { title: nextTab.label })}
            onPress={() => showTab(nextTab)}
          />
          <ScreenLink label={finishLabel} onPress={finish} />
        </View>
      ) : (
        <ScreenAction label={finishLabel} onPress={finish} />
      )}
    </ScreenContent>
  );
}

const styles = StyleSheet.create({
  title: { lineHeight: 31, letterSpacing: -0.5 },
  ways: { gap: 8 },
});
