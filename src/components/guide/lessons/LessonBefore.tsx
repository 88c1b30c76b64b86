/*
 * Shows a checklist for the time before a drive, with a progress bar above it and a panel below
 * once all is done. One hook builds the rows at each render from the installed map, the adapter,
 * the trust in the position and the driver's own ticks. The rows then carry their state, texts and
 * callbacks to the components that draw them, so both count and panel follow from the same list.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../../i18n/provider';
import { fill } from '../../../i18n/strings';
import { useWindow } from '../../../platform/display';
import { useScreens } from '../../../platform/screens';
import { installedRegion } from '../../../services/offline-map/installedMaps';
import { useMapPacks } from '../../../services/offline-map/offlineMaps';
import { Icon } from '../../../theme/icon';
import { usePalette } from '../../../theme/palette';
import { PressableFeedback } from '../../../theme/pressable';
import { ScreenSection } from '../../../theme/section';
import { T } from '../../../theme/text';
import { Radius } from '../../../theme/tokens';
import { useNavStatus } from '../../status/useNavStatus';
import { LessonIntro, OkPanel } from '../kit/LessonKit';

/**
 * A row without a toggle is shown with a disabled checkbox. The action is a separate button beside
 * the texts and doesn't tick anything itself.
 */
interface ChecklistRow {
  key: string;
  title: string;
  sub: string;
  done: boolean;
  /** The app itself has found it in order. */
  subOk?: boolean;
  /** Only on rows that the driver ticks. */
  onToggle?(): void;
  /** Leads to where it can be put in order. */
  action?: { label: string; onPress(): void };
}

/**
 * One text key for each adapter state; a state without an entry here would fail to compile where
 * it is looked up.
 */
const ADAPTER_SUB = { on: 'beforeAdapterOn', searching: 'obdSearching', off: 'obdNotConnected' } as const;

/** Points; with less room for the texts, the button stands below them. */
const TEXTS_WIDTH = 150;

/** What to see to before a drive. Part of it the app finds out by itself. */
export function LessonBefore() {
  const { t } = useT();
  const rows = useChecklist();
  // Counted anew at each render, so a row that the app no longer finds in order takes the panel
  // away again.
  const done = rows.filter(row => row.done).length;
  const isReady = done === rows.length;
  return (
    <>
      <LessonIntro>{t('beforeIntro')}</LessonIntro>
      <Progress done={done} total={rows.length} />
      <ScreenSection>
        {rows.map(({ key, ...row }) => (
          <CheckRow key={key} {...row} />
        ))}
      </ScreenSection>
      {isReady ? <OkPanel text={t('beforeReady')} /> : null}
    </>
  );
}

/**
 * Always returns the same six rows in the same order; only their state, texts and actions change.
 */
function useChecklist(): ChecklistRow[] {
  const { t, language } = useT();
  const { push } = useScreens();
  const { trust, adapter } = useNavStatus();
  const { installed } = useMapPacks();
  const region = installedRegion(installed, installed.active);
  // Kept in the component alone, so the ticks are gone once the lesson is unmounted.
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());

  // Toggling builds a new set, because React skips an update that hands back the same object. With
  // holder ticked, a press on open gives both, and another press on holder leaves open.
  const byHand = (key: string) => ({
    key,
    done: ticked.has(key),
    onToggle: () =>
      setTicked(new Set(ticked.has(key) ? [...ticked].filter(k => k !== key) : [...ticked, key])),
  });
  // Leaves out the toggle, so the driver can't tick what the app judges. Its second line turns to
  // the good colour exactly when the row is done.
  const byApp = (key: string, done: boolean) => ({ key, done, subOk: done });
  // Decides who answers for the dot's row. While the position is trusted, the app ticks it;
  // otherwise the driver's own tick counts, which stays in the set through such a change.
  const isTrusted = trust === 'TRUSTED';
  const isConnected = adapter === 'on';
  // Buttons appear just where there is something to do: for a missing map, for an adapter that is
  // off but not while it is searching, and for a dot that is neither trusted nor ticked.
  return [
    {
      ...byApp('map', region !== undefined),
      title: t('beforeMap'),
      sub: region ? fill(t('beforeMapReady'), { region: region.name[language] }) : t('beforeMapMissing'),
      action: region ? undefined : { label: t('downloads'), onPress: () => push('/downloads') },
    },
    {
      ...byApp('adapter', isConnected),
      title: t('beforeAdapter'),
      sub: t(ADAPTER_SUB[adapter]),
      action: adapter === 'off' ? { label: t('connect'), onPress: () => push('/vehicle') } : undefined,
    },
    { ...byHand('holder'), title: t('beforeHolder'), sub: t('beforeHolderSub') },
    { ...byHand('open'), title: t('beforeOpen'), sub: t('beforeOpenSub') },
    {
      ...(isTrusted ? byApp('dot', true) : byHand('dot')),
      title: t('beforeDot'),
      sub: t(isTrusted ? 'beforeDotOk' : 'beforeDotSub'),
      action:
        isTrusted || ticked.has('dot')
          ? undefined
          : { label: t('beforeDotShow'), onPress: () => push('/guide/lesson', { id: 'place' }) },
    },
    { ...byHand('charge'), title: t('beforeCharge'), sub: t('beforeChargeSub') },
  ];
}

function Progress({ done, total }: { done: number; total: number }) {
  const { t } = useT();
  const { secBg, accent, ok, text2 } = usePalette();
  // Three of six rows fill 50% of the track. The total must not be 0, which holds as the list has
  // a fixed length. The colour changes only when the last row is done.
  const bar = { width: `${(100 * done) / total}%`, backgroundColor: done === total ? ok.c : accent } as const;
  return (
    <View style={styles.progress}>
      <View style={[styles.track, { backgroundColor: secBg }]}>
        <View style={[styles.bar, bar]} />
      </View>
      <T size={13} color={text2}>
        {fill(t('beforeCount'), { n: done, total })}
      </T>
    </View>
  );
}

/**
 * The checkbox contains nothing but an icon, so it takes the row's title as its name for screen
 * readers.
 */
function CheckRow({ title, sub, done, subOk, onToggle, action }: Omit<ChecklistRow, 'key'>) {
  const { ok, text2, accent, onAccent } = usePalette();
  // The width kept for the texts grows with the system's font: at a scale of 1.5 it is 225 instead
  // of 150, so the button moves below them sooner.
  const { fontScale } = useWindow();
  const tick = done ? { borderColor: ok.c, backgroundColor: ok.c } : { borderColor: text2 };
  return (
    <View style={styles.row}>
      <PressableFeedback
        role="checkbox"
        aria-checked={done}
        aria-label={title}
        aria-disabled={!onToggle}
        disabled={!onToggle}
        hitSlop={8}
        onPress={onToggle}
        style={[styles.tick, tick]}
      >
        {done ? <Icon name="check" size={16} color={ok.fg} /> : null}
      </PressableFeedback>
      <View style={styles.content}>
        <View style={[styles.rowTexts, { flexBasis: TEXTS_WIDTH * fontScale }]}>
          <T w="medium">{title}</T>
          <T size={13} color={subOk ? ok.c : text2}>
            {sub}
          </T>
        </View>
        {action ? (
          <PressableFeedback
            role="button"
            onPress={action.onPress}
            style={[styles.action, { backgroundColor: accent }]}
          >
            <T w="semibold" size={13} color={onAccent}>
              {action.label}
            </T>
          </PressableFeedback>
        ) : null}
      </View>
    </View>
  );
}

const centred = { alignItems: 'center', justifyContent: 'center' } as const;

/**
 * The tick measures 28 and reacts 8 further out on each side, which makes 44 to press. The
 * automatic left margin keeps the button at the right edge, also when it has wrapped to a line of
 * its own.
 */
const styles = StyleSheet.create({
  progress: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  track: { flex: 1, height: 8, borderRadius: Radius.pill, overflow: 'hidden' },
  bar: { height: '100%', borderRadius: Radius.pill },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 72, paddingVertical: 10 },
  tick: { ...centred, width: 28, height: 28, borderWidth: 2, borderRadius: 14 },
  content: { flex: 1, flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 10 },
  rowTexts: { flexGrow: 1, flexShrink: 1, gap: 2 },
  action: {
    ...centred,
    height: 36,
    marginLeft: 'auto',
    paddingHorizontal: 14,
    borderRadius: Radius.pill,
  },
});
