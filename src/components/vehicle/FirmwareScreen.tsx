/*
 * Guides the driver through a firmware update in another app and manages who holds the adapter
 * meanwhile. The button that opens the store first releases the adapter through useLentAdapter;
 * leaving merely navigates, and the hook takes the adapter back once the screen has closed. What
 * the page says is picked by the route's parameters, and the order of its buttons by whether the
 * release has happened.
 */
import { useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import { useClosed, useParams, useScreens } from '../../platform/screens';
import { useRuntime } from '../../providers/runtime';
import { ScreenAction } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { ScreenCard, ScreenNote } from '../../theme/section';
import { T } from '../../theme/text';
import { holdForUpdater, openUpdaterStore, releaseUpdaterHold } from '../../vehicle/adapters/firmware';
import type { FirmwareUpdaterKind } from '../../vehicle/adapters/profiles';
import type { VehicleLinkCore } from '../../vehicle/link/vehicleLinkCore';
import { SetupHeading, SetupPage } from '../setup/SetupPage';

const UPDATERS: Record<FirmwareUpdaterKind, { app: string; steps: TextKey[] }> = {
  obdlink: { app: 'OBDLink', steps: ['fwStepObdlinkOpen', 'fwStepObdlinkCheck', 'fwStepBack'] },
  vgate: { app: 'VgateFwUpdater', steps: ['fwStepVgateOpen', 'fwStepVgateFollow', 'fwStepBack'] },
};

/** Lends the adapter to its maker's updater app. It talks to one app at a time, and comes back when the screen closes. */
export function FirmwareScreen() {
  const { t } = useT();
  const { warn } = usePalette();
  const { updater, adapter, again } = useParams();
  const { canGoBack, back, replace } = useScreens();
  const { isReleased, release } = useLentAdapter(useRuntime().link);
  // Anything but 'vgate', even a missing parameter, means 'obdlink', so the lookup in UPDATERS has
  // an entry to find.
  const kind = updater === 'vgate' ? 'vgate' : 'obdlink';
  const { app, steps } = UPDATERS[kind];
  // An empty name counts as none here, because VehicleScreen passes '' for an adapter without a
  // name.
  const text = (key: TextKey) => fill(t(key), { app, adapter: adapter || t('fwThisAdapter') });

  const handOver = {
    label: text('fwOpenApp'),
    onPress() {
      // The release is begun before the store is asked for. If no store page opens, that is only
      // logged, and the adapter stays lent until the screen closes.
      release();
      openUpdaterStore(kind).catch(error => console.warn('no page of the updater', error));
    },
  };
  // Reconnecting is not done here but on close, so a back gesture has the same effect as this
  // button. Without a history it goes to the start page.
  const leave = () => (canGoBack() ? back() : replace('/'));
  // The likely next step comes first: opening the app before the release, reconnecting after it.
  // The other one stays as the secondary button.
  const [first, second] = isReleased
    ? [{ label: text('fwReconnect'), onPress: leave }, handOver]
    : [handOver, { label: text('fwSkip'), onPress: leave }];
  return (
    <SetupPage
      bottom={
        <View style={styles.actions}>
          <ScreenAction {...first} />
          <ScreenAction {...second} secondary />
        </View>
      }
    >
      <SetupHeading
        icon="system_update"
        title={text('fwTitle')}
        body={text(again === '1' ? 'fwBodyAgain' : 'fwBody')}
      />
      <ScreenCard style={styles.steps}>
        {steps.map((step, i) => (
          <Step key={step} number={i + 1} text={text(step)} />
        ))}
      </ScreenCard>
      <ScreenNote>{text('fwKeepPlugged')}</ScreenNote>
      {isReleased && (
        <ScreenCard style={styles.step}>
          <Icon name="bluetooth" color={warn.c} />
          <T size={14} style={styles.text} role="status">
            {text('fwReleased')}
          </T>
        </ScreenCard>
      )}
    </SetupPage>
  );
}

function Step({ number, text }: { number: number; text: string }) {
  const { accent, accentA } = usePalette();
  return (
    <View style={styles.step}>
      <View style={[styles.number, { backgroundColor: accentA }]}>
        <T w="semibold" size={13} color={accent}>
          {number}
        </T>
      </View>
      <T size={14} style={styles.text}>
        {text}
      </T>
    </View>
  );
}

/**
 * Lends the active adapter at most once per visit and gives it back on close. The returned flag is
 * for drawing; what was lent is kept in the ref.
 */
function useLentAdapter(link: VehicleLinkCore) {
  // Null means that nothing was lent. A ref suffices, as no drawing depends on it and the close
  // callback must read the latest id.
  const lentId = useRef<string | null>(null);
  const [isReleased, setReleased] = useState(false);
  useClosed(() => {
    if (lentId.current === null) return;
    releaseUpdaterHold();
    const { activeDeviceId, link: state } = link.getSnapshot();
    // Another adapter that became active meanwhile is left alone; the lent one is connected again
    // only if none is active or the link stands in error.
    if (activeDeviceId === null || state === 'error') void link.connect(lentId.current, { wait: true });
  });
  const release = () => {
    const { activeDeviceId } = link.getSnapshot();
    // Set before the check below, so the buttons swap even when no adapter was connected.
    setReleased(true);
    // A second press must not replace the id that was lent first.
    if (lentId.current !== null || activeDeviceId === null) return;
    // Kept before the disconnect, after which the snapshot no longer names the adapter. The hold
    // comes before the disconnect too, so there is no moment when the adapter is given up but not
    // held.
    lentId.current = activeDeviceId;
    holdForUpdater();
    void link.disconnect();
  };
  return { isReleased, release };
}

const styles = StyleSheet.create({
  actions: { gap: 10 },
  steps: { gap: 14 },
  step: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  number: { alignItems: 'center', justifyContent: 'center', width: 28, height: 28, borderRadius: 14 },
  text: { flex: 1, lineHeight: 20 },
});
