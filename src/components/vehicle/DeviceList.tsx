/*
 * Sorts one flat list of devices into three groups and draws each as a titled set of pressable
 * rows. The order within a group is the order of the incoming list. The only state is whether the
 * third group is unfolded; the choice itself goes up through onSelect, and the active row is
 * marked from the id passed down.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { dash } from '../../i18n/valueTexts';
import { ScreenLink } from '../../theme/buttons';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { SectionLabel } from '../../theme/section';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import type { LinkDevice } from '../../vehicle/link/linkSnapshot';
import { signalBars } from './carTexts';

interface ChoiceProps {
  /** In the order in which they are shown. */
  devices: readonly LinkDevice[];
  activeId: string | null;
  onSelect(device: LinkDevice): void;
}

export interface DeviceListProps extends ChoiceProps {
  /** Stands where no adapter is known. */
  emptyText: string;
  /** The driver wants to see devices that don't look like adapters. Absent where there can be none. */
  onShowOthers?(): void;
}

/** The adapters the driver knows, those nearby, and on request whatever else has Bluetooth. */
export function DeviceList({ devices, emptyText, onShowOthers, ...choice }: DeviceListProps) {
  const { t } = useT();
  const { text2 } = usePalette();
  const [showsOthers, setShowsOthers] = useState(false);
  const remembered = devices.filter(({ rank }) => rank === 'remembered');
  // The remembered ones are taken out first, since a remembered emulator would also pass
  // looksLikeAdapter by its transport and stand in two groups.
  const adapters = devices.filter(device => device.rank !== 'remembered' && looksLikeAdapter(device));
  // Whatever the two filters above left over. The lookup is by object identity, which works
  // because filter keeps the same objects.
  const others = devices.filter(device => !remembered.includes(device) && !adapters.includes(device));
  return (
    <>
      <DeviceGroup title={t('remembered')} devices={remembered} {...choice} />
      <DeviceGroup title={t('obdAdapters')} devices={adapters} {...choice} />
      {remembered.length + adapters.length === 0 && (
        <T size={14} color={text2}>
          {emptyText}
        </T>
      )}
      {showsOthers && (
        <DeviceGroup title={`${t('otherDevices')} · ${t('tryAnyway')}`} devices={others} {...choice} />
      )}
      {onShowOthers && (
        <ScreenLink
          label={t(showsOthers ? 'hideOtherDevices' : 'showOtherDevices')}
          onPress={() => {
            setShowsOthers(!showsOthers);
            // The value is still that of the last render, so false here means the group is just
            // opening. Closing it starts nothing.
            if (!showsOthers) onShowOthers();
          }}
        />
      )}
    </>
  );
}

function DeviceGroup({ title, devices, activeId, onSelect }: ChoiceProps & { title: string }) {
  // A group without devices leaves no heading behind.
  if (devices.length === 0) return null;
  return (
    <View style={styles.group}>
      <SectionLabel>{title}</SectionLabel>
      {devices.map(device => (
        <DeviceRow
          key={device.id}
          device={device}
          active={device.id === activeId}
          onPress={() => onSelect(device)}
        />
      ))}
    </View>
  );
}

/**
 * Either the rank or the transport is enough. A 'non-elm' device over 'mfi' is listed among the
 * adapters, with its warning, while one over 'ble' goes to the others.
 */
function looksLikeAdapter({ rank, transport }: LinkDevice): boolean {
  return rank === 'known-profile' || rank === 'known-name' || transport === 'mfi' || transport === 'emulator';
}

function DeviceRow({ device, active, onPress }: { device: LinkDevice; active: boolean; onPress(): void }) {
  const { t } = useT();
  const { text2, accentA } = usePalette();
  const { id, name, transport, brandHint, rank, rssi } = device;
  // Missing parts are filtered out before joining: 'ble' without a brand hint but ranked 'non-elm'
  // reads "BLE · " and the warning.
  const details = [transport.toUpperCase(), brandHint, rank === 'non-elm' && t('nonElmWarning')];
  return (
    <PressableFeedback
      look="row"
      role="button"
      aria-selected={active}
      onPress={onPress}
      style={[styles.row, active && { backgroundColor: accentA }]}
    >
      <View style={styles.texts}>
        <T w="medium" numberOfLines={1}>
          {name ?? id}
        </T>
        <T size={13} color={text2} numberOfLines={1}>
          {details.filter(Boolean).join(' · ') || dash}
        </T>
      </View>
      <T size={14} color={text2} aria-hidden>
        {signalBars(rssi)}
      </T>
    </PressableFeedback>
  );
}

/**
 * The row reaches 8 beyond the group on both sides and pads 12 inside, so the tint of the active
 * row is wider than the text, which begins 4 in.
 */
const styles = StyleSheet.create({
  group: { gap: 4 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 52,
    marginHorizontal: -8,
    paddingVertical: 8,
    paddingHorizontal: 12,
    borderRadius: Radius.r,
  },
  texts: { flex: 1, gap: 2 },
});
