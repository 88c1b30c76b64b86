/*
 * Draws the card of the adapter from the live link snapshot: its name and status, one button, rows
 * about the car and the latest trouble. The card passes the rows an engine state corrected for
 * silence, so that an old reading does not pass for a current one. The button chooses between
 * ending the link and starting one, and leaves the start to the parent through `onConnect`. Small
 * hooks turn timers and stores into plain values for the render.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { useDevSettings, useRuntime, useVehicleLinkSnapshot } from '../../providers/runtime';
import { ScreenAction } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { rowPart } from '../../theme/rowPart';
import { ScreenRow, ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import type { LinkDevice, LinkState } from '../../vehicle/link/linkSnapshot';
import type { SpeedSample } from '../../vehicle/obd/samples';
import { useAdapterStatus, useLinkBadge, useNavStatus } from '../status/useNavStatus';
import { carRows, linkErrorText } from './carTexts';

/** Even slow cars tell their speed more often. */
const LONGEST_SILENCE_MS = 4000;

interface AdapterCardProps {
  /** The one that "Connect" tries first; without one there is nothing to connect. */
  next?: LinkDevice;
  onConnect(): void;
}

/** Which adapter it is and how it does, what the car tells, and what went wrong last. */
export function AdapterCard({ next, onConnect }: AdapterCardProps) {
  const { t } = useT();
  const palette = usePalette();
  const link = useVehicleLinkSnapshot();
  // The hook must stay on the left of `&&`, for on the right it would be skipped in some renders,
  // which React forbids. With the ignition off, silence is expected, so that state is kept;
  // another one turns into 'unknown'.
  const isSilent = useSilence(link.lastSpeed) && link.engine !== 'ignition-off';
  const engine = isSilent ? 'unknown' : link.engine;
  const settings = useDevSettings();
  const turnsFromWheels = useTurnsFromWheels();
  const isCarKnown = useRuntime().link.expectedCar() !== null;
  const { adapterTint, adapterColor, adapterLabel } = useNavStatus();
  const { adapter, activeDeviceId, devices } = link;
  const active = devices.find(({ id }) => id === activeDeviceId);
  const trouble = useTrouble();
  // With no active device this names the one that would be tried next. Otherwise the name the
  // adapter gives comes before the one in the device list, and if both are missing the general
  // label is used.
  const name = activeDeviceId === null ? next?.name : (adapter?.name ?? active?.name);
  return (
    <ScreenSection>
      <View style={styles.head}>
        <View style={styles.adapter}>
          <View style={[styles.tile, { backgroundColor: adapterTint }]}>
            <Icon name="bluetooth" color={adapterColor} />
          </View>
          <View style={styles.texts}>
            <T w="semibold" size={16} fit>
              {name ?? t('obdAdapter')}
            </T>
            <T size={13} color={adapterColor}>
              {adapterLabel}
            </T>
          </View>
        </View>
        <LinkAction canConnect={next !== undefined} onConnect={onConnect} />
      </View>
      {carRows({ link: { ...link, engine }, settings, turnsFromWheels, isCarKnown }, palette, t).map(
        ({ labelKey, value, color }) => (
          <ScreenRow key={labelKey} labelKey={labelKey} value={value} valueColor={color} />
        ),
      )}
      {trouble && <ScreenRow labelKey="lastError" value={trouble} valueColor={palette.bad.c} />}
    </ScreenSection>
  );
}

/**
 * An active device without an error gets the button that ends the link, named "stop searching"
 * while it is still being reached. After an error the connect button returns even when no next
 * device is known. With neither a device nor a failure there is no button.
 */
function LinkAction({ canConnect, onConnect }: { canConnect: boolean; onConnect(): void }) {
  const { link } = useRuntime();
  const { activeDeviceId, link: state } = useVehicleLinkSnapshot();
  const isSearching = useAdapterStatus() === 'searching';
  const hasFailed = activeDeviceId !== null && state === 'error';
  if (activeDeviceId !== null && !hasFailed) {
    const disconnect = () => void link.disconnect();
    return (
      <ScreenAction
        compact
        secondary
        labelKey={isReaching(state) ? 'stopSearching' : 'disconnect'}
        onPress={disconnect}
        style={styles.action}
      />
    );
  }
  if (!canConnect && !hasFailed) return null;
  return (
    <ScreenAction
      compact
      labelKey="connect"
      disabled={isSearching}
      onPress={onConnect}
      style={styles.action}
    />
  );
}

const isReaching = (state: LinkState) => state === 'connecting' || state === 'reconnecting';

/**
 * An error told by the link comes first. Without one, trouble is named just when the badge has
 * turned bad: a link still being reached means an unreachable adapter, and one still probing means
 * an adapter that does not answer.
 */
function useTrouble(): string | null {
  const { t } = useT();
  const { error, link } = useVehicleLinkSnapshot();
  const takesLong = useLinkBadge() === 'bad';
  if (error) return linkErrorText(error, t);
  if (!takesLong) return null;
  if (isReaching(link)) return t('adapterUnreachable');
  return link === 'probing' ? t('adapterSilent') : null;
}

/** Whether a car that told its speed has told none for a while; the link waits longer before it says so. */
function useSilence(speed: SpeedSample | null): boolean {
  // Holds the sample that has stood for 4000 ms without a successor. If one sample comes at 0 s
  // and the next at 3 s, the first timer is cleared and silence begins at 7 s at the earliest.
  // Samples are compared as objects, so a new one with the same speed still counts as news, and it
  // ends the silence in the very render that brings it.
  const [old, setOld] = useState<SpeedSample | null>(null);
  useEffect(() => {
    const timer = setTimeout(() => setOld(speed), LONGEST_SILENCE_MS);
    return () => clearTimeout(timer);
  }, [speed]);
  return speed !== null && speed === old;
}

function useTurnsFromWheels(): boolean {
  const { position } = useRuntime();
  // Returns a plain boolean, so React can compare two readings and renders again just when the
  // answer has changed.
  const read = () => position.turnsFromWheels();
  return useSyncExternalStore(position.subscribe, read, read);
}

const styles = StyleSheet.create({
  head: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 12, paddingVertical: 14 },
  // Takes all the room beside the button, which fills a line of its own below a long name.
  adapter: { ...rowPart, flexDirection: 'row', alignItems: 'center', gap: 12, flexGrow: 1000 },
  tile: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 44,
    height: 44,
    borderRadius: Radius.r,
  },
  texts: { flex: 1, gap: 2 },
  action: { flexGrow: 1 },
});
