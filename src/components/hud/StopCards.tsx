import { formatArrival, formatDistance, formatDurationS } from '../../i18n/measures';
import { type Translate, useT, type Words } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { useRuntime } from '../../providers/runtime';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { usePalette } from '../../theme/palette';
import { CardActions, CardLine, HudCard, PillButton } from '../overlay/HudKit';
import { CATEGORY_ICON } from '../places/placeTexts';

interface AtStopCardProps {
  /** Held at a stop. */
  route: RouteSnapshot;
  onEnd(): void;
}

/** At a stop: what comes next, and going on. */
export function AtStopCard({ route, onEnd }: AtStopCardProps) {
  const { t, language } = useT();
  const { ok } = usePalette();
  const { routes } = useRuntime();
  return (
    <HudCard
      icon="flag"
      tone={ok}
      title={`${t('stopNext')}: ${nextTargetName(route, t)}`}
      lines={
        <>
          <CardLine>{wayToNextTarget(route, Date.now(), { t, language })}</CardLine>
          <CardLine color={ok.c}>{t('stopGoOnSoon')}</CardLine>
        </>
      }
    >
      <CardActions gap={10}>
        <PillButton icon="close" label={t('stopEndHere')} onPress={onEnd} />
        <PillButton icon="navigation" label={t('stopGoOn')} onPress={() => routes.goOn()} primary />
      </CardActions>
    </HudCard>
  );
}

/** How far, how long, and when. */
export function wayToNextTarget(
  { guidance }: Pick<RouteSnapshot, 'guidance'>,
  nowMs: number,
  { t, language }: Words,
): string {
  const isStop = guidance?.nextStop != null;
  const metres = (isStop ? guidance.toStopM : guidance?.remainingM) ?? 0;
  const seconds = (isStop ? guidance.toStopS : guidance?.remainingS) ?? 0;
  const arrival = fill(t('arriveAt'), { time: formatArrival(seconds, nowMs) });
  return [formatDistance(metres, language), formatDurationS(seconds, t), arrival].join(' · ');
}

/** The driver went past a stop: perhaps on purpose, perhaps not. */
export function PassedStopCard({ route }: { route: RouteSnapshot }) {
  const { t } = useT();
  const { warn } = usePalette();
  const { routes } = useRuntime();
  const { passedStop, stops } = route;
  if (!passedStop) return null;
  const { stop, backDeltaS } = passedStop;
  const canReturn = backDeltaS !== null && stops.length < routes.maxStops;
  return (
    <HudCard
      icon={stop.category ? CATEGORY_ICON[stop.category] : 'flag'}
      tone={warn}
      title={fill(t('stopBehind'), { name: stop.name || t('droppedPin') })}
      lines={<CardLine>{fill(t('stopGoingOn'), { name: nextTargetName(route, t) })}</CardLine>}
      onClose={() => routes.dismissPassed()}
    >
      {canReturn ? (
        <CardActions gap={10}>
          <PillButton
            icon="u_turn_left"
            label={returnText(backDeltaS, t)}
            onPress={() => routes.backToPassed()}
          />
        </CardActions>
      ) : null}
    </HudCard>
  );
}

function returnText(backDeltaS: number | undefined, t: Translate): string {
  if (backDeltaS === undefined) return t('stopBackPlanning');
  const minutes = Math.max(1, Math.round(backDeltaS / 60));
  return fill(t('stopBack'), { delta: fill(t('alongDetour'), { n: minutes }) });
}

function nextTargetName({ stops, destination }: RouteSnapshot, t: Translate): string {
  return (stops[0] ?? destination).name || t('droppedPin');
}
