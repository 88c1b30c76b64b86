import { StyleSheet, View } from 'react-native';
import { cardinal, formatDistance, toDegrees } from '../../i18n/measures';
import { useT, type Words } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import type { LatLon } from '../../nav/geo/frame';
import { bearingRad, haversineM } from '../../nav/geo/geodesy';
import type { RawFix, ShownPosition, SimulatedOutageInfo } from '../../services/position/shownPosition';
import { GlassFill } from '../../theme/glass';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { Appear } from '../overlay/Appear';
import { CardButton, CardLine, HudCard, hud, usePanelStyle } from '../overlay/HudKit';
import type { NavStatus } from '../status/navStatus';
import { formatDuration, sinceTrustedText } from './trustTexts';
import { useAgeMs } from './useAge';

/** Below it the last trusted position is no news. */
const STRIP_AFTER_MS = 60_000;
const SHOWN_BACK_M = 50;

export interface TrustAlertCardProps {
  nav: NavStatus;
  /** From `trustAlertText`. */
  text: string;
  /** Where the refused satellites put the car. */
  ghost?: RawFix | null;
  /** The map shows that place. */
  showingGhost: boolean;
  onToggleGhost(): void;
}

export function TrustAlertCard({ nav, text, ghost, showingGhost, onToggleGhost }: TrustAlertCardProps) {
  const { t, language } = useT();
  const { icon, color, position } = nav;
  return (
    <HudCard icon={icon} tone={color} lines={<CardText>{text}</CardText>}>
      {ghost && position ? (
        <CardButton
          label={t(showingGhost ? 'backToMe' : 'showGhost')}
          sub={ghostClaim(position, ghost, { t, language })}
          onPress={onToggleGhost}
        />
      ) : null}
    </HudCard>
  );
}

/** How far off the refused satellites put the car, and where. */
export function ghostClaim(from: LatLon, to: LatLon, { t, language }: Words): string {
  return fill(t('ghostClaim'), {
    d: formatDistance(haversineM(from, to), language),
    dir: cardinal(toDegrees(bearingRad(from, to)), language),
  });
}

/** The text of a card that explains something, and has no title. */
export function CardText({ children }: { children: string }) {
  return (
    <T size={14} style={styles.explanation}>
      {children}
    </T>
  );
}

export interface OutageCardProps {
  outage: SimulatedOutageInfo;
  onRestore(): void;
}

/** For developers, who withhold the satellites to see how the dot does without. */
export function OutageCard({ outage, onRestore }: OutageCardProps) {
  const { t, language } = useT();
  const { warn } = usePalette();
  const { startedAt, distanceM = 0, errorM, maxErrorM = errorM, emulated } = outage;
  const distance = (metres = 0) => formatDistance(metres, language);
  const stats = { t: formatDuration(useAgeMs(startedAt, 1000)), d: distance(distanceM) };
  const error = { e: distance(errorM), m: distance(maxErrorM) };
  return (
    <HudCard
      icon="gps_off"
      tone={warn}
      title={t(emulated ? 'emulatedDriveOutage' : 'simOutage')}
      lines={
        <>
          <CardLine>{fill(t('simOutageStats'), stats)}</CardLine>
          <CardLine>
            {errorM === undefined
              ? t('simOutageNoGps')
              : fill(t(emulated ? 'emulatedDriveError' : 'simOutageError'), error)}
          </CardLine>
        </>
      }
    >
      <CardButton label={t('restoreGps')} onPress={onRestore} />
    </HudCard>
  );
}

/** How long ago and how far back the position was last trusted. It comes and goes by itself. */
export function SinceTrustedStrip({ position }: { position: ShownPosition }) {
  const { t, language } = useT();
  const { text2 } = usePalette();
  const panel = usePanelStyle();
  const { trust, manual, simulatedOutage, lastTrustedFixAt, distanceSinceTrustedM: backM } = position;
  const since = trust === 'TRUSTED' || manual || simulatedOutage ? undefined : lastTrustedFixAt;
  const ageMs = useAgeMs(since);
  if (ageMs < STRIP_AFTER_MS) return null;
  const isFar = backM !== undefined && backM >= SHOWN_BACK_M;
  return (
    <Appear from="top">
      <View style={[panel, hud.chip, styles.strip]}>
        <GlassFill radius={Radius.rL} />
        <Icon name="history" size={16} color={text2} />
        <T w="medium" size={13} style={styles.since}>
          {sinceTrustedText({ ageMs, backM: isFar ? backM : undefined }, t, language)}
        </T>
      </View>
    </Appear>
  );
}

const styles = StyleSheet.create({
  explanation: { lineHeight: 20 },
  strip: { height: 'auto', minHeight: 36, paddingVertical: 8, borderRadius: Radius.rL },
  since: { flexShrink: 1, lineHeight: 17 },
});
