import { useMemo } from 'react';
import type { Language } from '../../i18n/languages';
import { cardinal, formatDistance, toDegrees } from '../../i18n/measures';
import { useT } from '../../i18n/provider';
import type { LatLon } from '../../nav/geo/frame';
import { bearingRad, haversineM } from '../../nav/geo/geodesy';
import { activeSearchIndex } from '../../services/offline-map/offlineMaps';
import { CardActions, CardLine, HudCard, PillButton, useAccentTone } from '../overlay/HudKit';
import { type DroppedPin, namePin, type PinName } from './pinName';

interface PinCardProps {
  pin: DroppedPin;
  position: LatLon | null;
  onClose(): void;
  /** Puts the car there. */
  onPlace?(): void;
  /** The names are absent where the place has none. */
  onRoute(name?: string): void;
  /** Absent while no route can take another stop. */
  onStop?(name?: string): void;
}

/** The place that the driver held a finger on, and what can be done with it. */
export function PinCard({ pin, position, onClose, onPlace, onRoute, onStop }: PinCardProps) {
  const { t, language } = useT();
  const name = usePinName(pin);
  const place = whereIs(pin, position, language);
  return (
    <HudCard
      icon="place"
      tone={useAccentTone()}
      title={name?.title ?? t('droppedPin')}
      lines={<CardLine>{name?.detail ? `${name.detail} · ${place}` : place}</CardLine>}
      onClose={onClose}
    >
      <CardActions gap={10}>
        {onPlace ? <PillButton icon="location_on" label={t('placeMeHere')} onPress={onPlace} /> : null}
        {onStop ? <PillButton icon="add" label={t('addAsStop')} onPress={() => onStop(name?.title)} /> : null}
        <PillButton icon="alt_route" label={t('routeHere')} onPress={() => onRoute(name?.title)} primary />
      </CardActions>
    </HudCard>
  );
}

/** Looked up once for a pin, however often the car moves. */
function usePinName(pin: DroppedPin): PinName | null {
  const { t, language } = useT();
  return useMemo(() => {
    try {
      return namePin(pin, { index: activeSearchIndex(), language, t });
    } catch (error) {
      console.warn(`pin name: ${(error as Error).message}`);
      return null;
    }
  }, [pin, language, t]);
}

/** Tells a pin's place as seen from the car, or by its coordinates where the car's place is unknown. */
export function whereIs(pin: LatLon, car: LatLon | null, language: Language): string {
  if (!car) return `${pin.lat.toFixed(5)}, ${pin.lon.toFixed(5)}`;
  const direction = cardinal(toDegrees(bearingRad(car, pin)), language);
  return `${formatDistance(haversineM(car, pin), language)} · ${direction}`;
}
