import { type Translate, useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { type Palette, usePalette } from '../../theme/palette';
import { CardActions, CardLine, HudCard, PillButton } from '../overlay/HudKit';
import type { ManualPosition } from './PlacingCards';
import { useAgeText } from './useAge';

interface HeldRouteCardProps {
  manual?: ManualPosition;
  /** The satellites tell where the car is. */
  trusted: boolean;
  /** The driver may put the car on the map; false while it has to stop first. */
  mayPlace: boolean;
  onPlace(): void;
  onCancel(): void;
  onConfirm(): void;
}

/** What the driver must do for a route without an adapter, before it starts. */
export function HeldRouteCard(props: HeldRouteCardProps) {
  const { manual, trusted, mayPlace, onPlace, onCancel, onConfirm } = props;
  const { t } = useT();
  const palette = usePalette();
  const age = useAgeText(manual?.confirmedAt);
  const first = firstStep({ age, trusted, mayPlace }, palette, t);
  return (
    <HudCard
      icon="alt_route"
      tone={palette.warn}
      title={t('noAdapterRouteTitle')}
      lines={
        <>
          <CardLine color={first.color}>{first.text}</CardLine>
          <CardLine>{t('noAdapterRouteFollow')}</CardLine>
        </>
      }
      onClose={onCancel}
    >
      <CardActions gap={10}>
        {!manual && !trusted && mayPlace ? (
          <PillButton icon="location_on" label={t('noAdapterRouteSetButton')} onPress={onPlace} />
        ) : null}
        <PillButton icon="navigation" label={t('noAdapterRouteAgree')} onPress={onConfirm} primary />
      </CardActions>
    </HudCard>
  );
}

/** The position: known, or how to set it. */
function firstStep(
  { age, trusted, mayPlace }: { age: string; trusted: boolean; mayPlace: boolean },
  { ok }: Palette,
  t: Translate,
): { text: string; color?: string } {
  if (age) return { text: fill(t('noAdapterRoutePositionSet'), { age }), color: ok.c };
  if (trusted) return { text: t('noAdapterRouteGps'), color: ok.c };
  return { text: t(mayPlace ? 'noAdapterRouteSetPosition' : 'noAdapterRouteStopToSet') };
}
