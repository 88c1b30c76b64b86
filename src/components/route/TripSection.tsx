import { type ReactNode, useCallback, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { formatArrival, formatDistance, formatDurationS } from '../../i18n/measures';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { usePosition } from '../../providers/position';
import { useRuntime } from '../../providers/runtime';
import { useTripUndo } from '../../services/navigation/tripUndo';
import { DESTINATION_KEY, type RouteSnapshot, type RouteStop } from '../../services/routing/routeSnapshot';
import { ScreenAction } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenNote, ScreenSection } from '../../theme/section';
import { Flash } from '../hud/UndoStrip';
import { DragHandle } from './DragHandle';
import { MetricCard } from './Metric';
import { PullInTiles } from './PullInTiles';
import { CategorySign, RowContent, RowSign, rowStyle } from './RowContent';
import { type TripTimes, tripTimes } from './tripTimes';
import { type StopDrag, useStopDrag } from './useStopDrag';

export interface TripSectionProps {
  route: RouteSnapshot;
  onAdd(): void;
  onStop(): void;
  /** The page must not scroll while a row is dragged. */
  onDragging(on: boolean): void;
}

/** The trip as it is planned, to be changed stop by stop. */
export function TripSection({ route, onAdd, onStop, onDragging }: TripSectionProps) {
  const { t, language } = useT();
  const { routes } = useRuntime();
  // The position of a standing car grows old, and the arrival with it.
  const nowMs = Math.max(usePosition()?.timestamp ?? 0, Date.now());
  const { stops, destination, plan } = route;
  const move = (key: string, steps: number) => routes.moveStop(key, steps);
  const keys = [...stops.map(({ key }) => key), DESTINATION_KEY];
  const drag = useStopDrag({ keys, move, onDragging });
  const times = tripTimes(route);
  const arrival = formatArrival(times.remainingS, nowMs);
  const lines = [destination.detail, plan && fill(t('arriveAt'), { time: arrival })];
  const name = destination.name || t('droppedPin');
  return (
    <>
      {route.status === 'active' && <PullInTiles />}
      <ScreenSection>
        <View style={rowStyle}>
          <RowContent lead={<RowSign sign="my_location" />} title={t('myPosition')} />
        </View>
        {stops.map((stop, i) => (
          <StopRow key={stop.key} stop={stop} index={i} drag={drag} times={times} nowMs={nowMs} />
        ))}
        <DragRow key={DESTINATION_KEY} drag={drag} index={stops.length}>
          <RowContent lead={<RowSign sign="flag" />} title={name} detail={lines.filter(Boolean).join(' · ')}>
            {stops.length > 0 && (
              <>
                <DragHandle
                  handlers={drag.handlers[stops.length]}
                  name={name}
                  earlier
                  later={false}
                  onMove={steps => move(DESTINATION_KEY, steps)}
                />
                <View style={styles.remove} />
              </>
            )}
          </RowContent>
        </DragRow>
        {stops.length < routes.maxStops && <AddRow onPress={onAdd} />}
      </ScreenSection>
      {route.status === 'planning' && <ScreenNote>{t('planningRoute')}</ScreenNote>}
      {plan && (
        <MetricCard
          metrics={[
            ['distance', formatDistance(times.remainingM, language)],
            ['eta', formatDurationS(times.remainingS, t)],
            ['stopArrival', arrival],
          ]}
        />
      )}
      <ScreenAction labelKey="stopGuidance" icon="close" secondary onPress={onStop} />
    </>
  );
}

interface StopRowProps {
  stop: RouteStop;
  index: number;
  drag: StopDrag;
  times: TripTimes;
  nowMs: number;
}

function StopRow({ stop, index, drag, times, nowMs }: StopRowProps) {
  const { t } = useT();
  const { text2 } = usePalette();
  const { routes } = useRuntime();
  const { key, category } = stop;
  const name = stop.name || t('droppedPin');
  const toStopS = times.toStopS(key);
  const at = toStopS === undefined ? null : fill(t('stopAt'), { time: formatArrival(toStopS, nowMs) });
  return (
    <DragRow drag={drag} index={index}>
      <AddedFlash stopKey={key} />
      <RowContent
        lead={category ? <CategorySign category={category} /> : <RowSign sign={index + 1} />}
        title={name}
        detail={[stop.detail, at].filter(Boolean).join(' · ')}
      >
        <DragHandle
          handlers={drag.handlers[index]}
          name={name}
          earlier={index > 0}
          later
          onMove={steps => routes.moveStop(key, steps)}
        />
        <PressableFeedback
          role="button"
          aria-label={fill(t('removeStop'), { name })}
          hitSlop={4}
          onPress={() => routes.removeStop(key)}
          style={styles.remove}
        >
          <Icon name="close" size={20} color={text2} />
        </PressableFeedback>
      </RowContent>
    </DragRow>
  );
}

/** Shows once which stop has just been added. */
function AddedFlash({ stopKey }: { stopKey: string }) {
  const undo = useTripUndo();
  const [flashed, setFlashed] = useState<number | null>(null);
  const id = undo?.stopKey === stopKey ? undo.id : null;
  const done = useCallback(() => setFlashed(id), [id]);
  return id === null || id === flashed ? null : <Flash onDone={done} />;
}

interface DragRowProps {
  drag: StopDrag;
  index: number;
  children: ReactNode;
}

function DragRow({ drag: { drag, measured }, index, children }: DragRowProps) {
  const { groupBg, shadow } = usePalette();
  // Drawn with everything else, so that a dropped row stands in its new place at once.
  drag.row.useValue();
  const offset = drag.offset.useValue();
  const shift = drag.shiftOf(index);
  const isDragged = shift === 'dragged';
  const translateY = isDragged ? offset : shift;
  return (
    <View
      ref={measured(index)}
      style={[
        rowStyle,
        translateY !== 0 && { transform: [{ translateY }] },
        isDragged && [styles.dragged, { backgroundColor: groupBg, boxShadow: shadow }],
      ]}
    >
      {children}
    </View>
  );
}

function AddRow({ onPress }: { onPress(): void }) {
  const { t } = useT();
  return (
    <PressableFeedback look="row" role="button" onPress={onPress} style={rowStyle}>
      <RowContent lead={<RowSign sign="add" />} title={t('addStop')} />
    </PressableFeedback>
  );
}

const styles = StyleSheet.create({
  remove: { width: 32, height: 44, alignItems: 'center', justifyContent: 'center' },
  dragged: { zIndex: 1, marginHorizontal: -8, paddingHorizontal: 8, borderRadius: 12 },
});
