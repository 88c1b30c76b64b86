import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated from 'react-native-reanimated';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { insideUkraine } from '../../nav/geo/border';
import { openAppSettings } from '../../platform/screens';
import type { IconName } from '../../platform/symbolIcon';
import { usePositionPermission } from '../../providers/position';
import { useSensorValue } from '../../providers/runtime';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { HudChip } from '../overlay/HudKit';
import { useNavStatus } from '../status/useNavStatus';

export function PermissionCard() {
  const { bad } = usePalette();
  const { label, ask, isAsking } = useLocationRequest();
  return (
    <CenterCard
      icon={<Icon name="location_off" size={ICON} color={bad.c} />}
      title="locationOff"
      body="locationNeeded"
      action={{ label, onPress: ask, disabled: isAsking }}
    />
  );
}

/** For a dot that has lost its satellites with the permission. */
export function LocationChip() {
  const { t } = useT();
  const { label, ask } = useLocationRequest();
  return <HudChip icon="location_off" label={t(label)} onPress={ask} primary />;
}

/** Asks for the location, or leads to the settings when the system won't ask again. */
function useLocationRequest(): { label: TextKey; ask(): void; isAsking: boolean } {
  const { permission, requestPermission } = usePositionPermission();
  const [isAsking, setAsking] = useState(false);
  const isBlocked = permission?.status === 'denied' && !permission.canAskAgain;

  const ask = async () => {
    setAsking(true);
    try {
      await (isBlocked ? openAppSettings() : requestPermission());
    } catch (error) {
      console.warn('location permission', error);
    } finally {
      setAsking(false);
    }
  };
  return { label: isBlocked ? 'openSettings' : 'enableLocation', ask, isAsking };
}

/** While no position is known at all; `onPlace` leads to where the driver can tell it. */
export function NoFixCard({ onPlace }: { onPlace(): void }) {
  const { accent, warn } = usePalette();
  const { trust, icon, color } = useNavStatus();
  const isAbroad = useSensorValue(
    ({ lastFix }) => lastFix !== null && !insideUkraine({ lat: lastFix.latDeg, lon: lastFix.lonDeg }),
  );
  if (isAbroad)
    return (
      <CenterCard
        icon={<Icon name="gpp_maybe" size={ICON} color={warn.c} />}
        title="gpsAbroadTitle"
        body="gpsAbroadBody"
        action={{ label: 'noAdapterRouteSetButton', onPress: onPlace }}
      />
    );
  const doubtedIcon = <Icon name={icon} size={ICON} color={color.c} />;
  if (trust === 'UNTRUSTED')
    return (
      <CenterCard
        icon={doubtedIcon}
        title="sUntrusted"
        body="gpsRefusedBody"
        action={{ label: 'noAdapterRouteSetButton', onPress: onPlace }}
      />
    );
  const byAddress = { label: 'placeByAddress', icon: 'search', onPress: onPlace } as const;
  if (trust === 'REACQUIRING')
    return <CenterCard icon={doubtedIcon} title="sReacq" body="alertReacq" action={byAddress} />;
  return (
    <CenterCard
      icon={
        <Animated.View style={PULSE}>
          <Icon name="satellite_alt" size={ICON} color={accent} />
        </Animated.View>
      }
      title="waitingForGps"
      body="waitingBody"
      action={byAddress}
    />
  );
}

const ICON = 34;

/** The platform's own animation: it goes on while the app is busy with its map. */
const PULSE = {
  animationName: { to: { opacity: 0.3 } },
  animationDuration: 700,
  animationDirection: 'alternate',
  animationIterationCount: 'infinite',
  animationTimingFunction: 'ease-in-out',
} as const;

interface CenterCardProps {
  icon: ReactNode;
  title: TextKey;
  body: TextKey;
  /** With an icon it is a quiet button: the driver need not do anything. */
  action: { label: TextKey; icon?: IconName; onPress(): void; disabled?: boolean };
}

function CenterCard({ icon, title, body, action }: CenterCardProps) {
  const { t } = useT();
  const { sheetBg, cardShadow, text, text2, accent, onAccent, surface } = usePalette();
  const [background, color] = action.icon ? [surface, text] : [accent, onAccent];
  return (
    <View style={[styles.card, { backgroundColor: sheetBg, boxShadow: cardShadow }]}>
      {icon}
      <T w="semibold" size={19} style={styles.title}>
        {t(title)}
      </T>
      <T size={14} color={text2} style={styles.body}>
        {t(body)}
      </T>
      <PressableFeedback
        role="button"
        aria-disabled={action.disabled}
        disabled={action.disabled}
        onPress={action.onPress}
        style={[styles.button, { backgroundColor: background }]}
      >
        {action.icon ? <Icon name={action.icon} size={18} color={color} /> : null}
        <T w="semibold" color={color} fit>
          {t(action.label)}
        </T>
      </PressableFeedback>
    </View>
  );
}

const styles = StyleSheet.create({
  card: {
    alignSelf: 'center',
    alignItems: 'center',
    gap: 10,
    width: '88%',
    maxWidth: 350,
    padding: 20,
    borderRadius: Radius.rL,
    borderCurve: 'continuous',
  },
  title: { textAlign: 'center' },
  body: { textAlign: 'center', lineHeight: 20 },
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    alignSelf: 'stretch',
    gap: 8,
    height: 50,
    marginTop: 4,
    paddingHorizontal: 16,
    borderRadius: Radius.pill,
  },
});
