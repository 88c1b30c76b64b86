import { useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated from 'react-native-reanimated';
import { useT } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import type { IconName } from '../../platform/symbolIcon';
import type { SavedKind } from '../../providers/places';
import { TRIP_UNDO_MS, type TripUndoOffer, tripUndo } from '../../services/navigation/tripUndo';
import { GlassFill } from '../../theme/glass';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { useArriving } from '../overlay/Appear';
import { usePanelStyle } from '../overlay/HudKit';

const ARRIVING_MS = 250;
/** The platform's own animation: it arrives in time while the app is busy with a new route. */
const ARRIVING = {
  animationName: { from: { opacity: 0, transform: [{ translateY: -6 }, { scale: 0.97 }] } },
  animationDuration: ARRIVING_MS,
  animationTimingFunction: 'ease-out',
} as const;

export interface UndoStripProps {
  /** Something was done, as against taken away. */
  done: boolean;
  icon: IconName;
  message: string;
  detail?: string;
  onUndo(): void;
}

/** What has just happened, and the way back. */
export function UndoStrip({ done, icon, message, detail, onUndo }: UndoStripProps) {
  const { t } = useT();
  const { ok, surface, text, text2 } = usePalette();
  return (
    <Animated.View
      aria-live="polite"
      style={[styles.strip, { backgroundColor: done ? ok.a : surface }, useArriving(ARRIVING_MS) && ARRIVING]}
    >
      <Icon name={icon} size={18} color={done ? ok.c : text2} />
      <View style={styles.texts}>
        <T w="semibold" size={14} color={done ? ok.c : text}>
          {message}
        </T>
        {detail ? (
          <T size={12} color={text2} fit>
            {detail}
          </T>
        ) : null}
      </View>
      <PressableFeedback role="button" hitSlop={8} onPress={onUndo} style={styles.undo}>
        <T w="semibold" size={14}>
          {t('undo')}
        </T>
      </PressableFeedback>
    </Animated.View>
  );
}

/** Offers to take the last change of the trip back, for a while. */
export function TripUndoCard({ undo }: { undo: TripUndoOffer }) {
  const { t } = useT();
  const { id, kind, name } = undo;
  useEffect(() => {
    const timer = setTimeout(() => tripUndo.clear(id), TRIP_UNDO_MS);
    return () => clearTimeout(timer);
  }, [id]);
  const isRoute = kind === 'route';
  return (
    <View style={[usePanelStyle(), styles.card]}>
      <GlassFill radius={Radius.rL} />
      <UndoStrip
        done
        icon={isRoute ? 'alt_route' : 'check_circle'}
        message={fill(t(isRoute ? 'tripUndoRoute' : 'tripUndoStop'), { name: name || t('droppedPin') })}
        onUndo={tripUndo.take}
      />
    </View>
  );
}

const SAVED: Record<SavedKind, TextKey> = {
  home: 'addedAsHome',
  work: 'addedAsWork',
  favorite: 'addedToQuickPicks',
};

interface SaveConfirmationProps {
  /** What the place was saved as; null: it was removed. */
  kind: SavedKind | null;
  /** The title of the place that was home or work before. */
  replaced?: string;
  onUndo(): void;
}

export function SaveConfirmation({ kind, replaced, onUndo }: SaveConfirmationProps) {
  const { t } = useT();
  return (
    <UndoStrip
      done={kind !== null}
      icon={kind ? 'check_circle' : 'delete'}
      message={t(kind ? SAVED[kind] : 'removedFromQuickPicks')}
      detail={replaced && fill(t('replacedPlace'), { name: replaced })}
      onUndo={onUndo}
    />
  );
}

const FLASH_AFTER_MS = 250;
const FLASH_MS = 1600;
const FADING = {
  animationName: { to: { opacity: 0 } },
  animationDelay: FLASH_AFTER_MS,
  animationDuration: FLASH_MS,
  animationTimingFunction: 'ease-in-out',
  animationFillMode: 'forwards',
} as const;

/** Lights up its parent, a row that has just changed. */
export function Flash({ onDone }: { onDone(): void }) {
  const { accentA } = usePalette();
  useEffect(() => {
    const timer = setTimeout(onDone, FLASH_AFTER_MS + FLASH_MS);
    return () => clearTimeout(timer);
  }, [onDone]);
  return <Animated.View style={[styles.flash, { backgroundColor: accentA }, FADING]} />;
}

const styles = StyleSheet.create({
  strip: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: 10,
    paddingVertical: 12,
    paddingHorizontal: 14,
    borderRadius: Radius.rL,
  },
  texts: { flex: 1, minWidth: '60%' },
  undo: { marginLeft: 'auto', minHeight: 28, justifyContent: 'center' },
  card: { borderRadius: Radius.rL },
  flash: {
    ...StyleSheet.absoluteFill,
    left: -8,
    right: -8,
    borderRadius: Radius.r,
    pointerEvents: 'none',
  },
});
