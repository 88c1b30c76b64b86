import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, TextInput, View } from 'react-native';
import { formatDistance } from '../i18n/format';
import { useT } from '../i18n/provider';
import type { IconName } from '../platform/icon';
import type {
  CarHeadUnitProps,
  CarLabels,
  CarNotice,
  CarPlaceItem,
  CarRouteRecord,
  CarSpeedRecord,
  CarStep,
} from '../platform/modules/carScreen';
import type { ManeuverKind } from '../services/routing/maneuver';
import { formatArrival, formatDurationS, MANEUVER_ICON } from '../services/voice/maneuverTexts';
import { ScreenAction } from '../theme/buttons';
import { Icon } from '../theme/icon';
import { Radius } from '../theme/measures';
import { usePalette } from '../theme/palette';
import { PressableFeedback } from '../theme/pressable';
import { T } from '../theme/text';

/** What lies over the map of a car's screen. All is large: it is read from an arm's length. */

type Act = CarHeadUnitProps['act'];

const PLACE_ICON: Record<CarPlaceItem['kind'], IconName> = {
  home: 'home',
  work: 'work',
  favorite: 'star',
  recent: 'history',
  result: 'place',
};

export function Panel({ children }: { children: ReactNode }) {
  const { groupBg, shadow } = usePalette();
  return <View style={[styles.panel, { backgroundColor: groupBg, boxShadow: shadow }]}>{children}</View>;
}

export function NoticePanel({ notice, act, onClose }: { notice: CarNotice; act: Act; onClose(): void }) {
  const answer = () => {
    if (notice.kind === 'location') act({ action: 'permission' });
    else if (notice.kind === 'held-route') act({ action: 'confirm-held' });
    else onClose();
  };
  return (
    <Panel>
      <T w="semibold" size={20}>
        {notice.title}
      </T>
      <T size={17}>{notice.text}</T>
      <ScreenAction label={notice.action} onPress={answer} />
    </Panel>
  );
}

export function RoutePanel({ route, labels, act }: { route: CarRouteRecord; labels: CarLabels; act: Act }) {
  const { t, language } = useT();
  const { text2 } = usePalette();
  const { status, message, steps, remainingM, remainingS, destinationName, alternatives } = route;
  const way = [
    formatDistance(remainingM, language),
    formatDurationS(remainingS, t),
    formatArrival(remainingS, Date.now()),
  ];
  return (
    <Panel>
      {steps.map((step, i) => (
        <Step key={step.id} step={step} isNext={i === 0} />
      ))}
      {message ? (
        <T w="semibold" size={22}>
          {message}
        </T>
      ) : null}
      {destinationName ? (
        <T size={17} color={text2} numberOfLines={1}>
          {destinationName}
        </T>
      ) : null}
      {status === 'active' ? <T size={19}>{way.join(' · ')}</T> : null}
      {alternatives.map(({ index, title, detail }) => (
        <Row
          key={index}
          icon="alt_route"
          title={title}
          detail={detail}
          onPress={() => act({ action: 'choose-alternative', index })}
        />
      ))}
      <ScreenAction label={labels.endRoute} onPress={() => act({ action: 'end-route' })} secondary />
    </Panel>
  );
}

function Step({ step, isNext }: { step: CarStep; isNext: boolean }) {
  const { text } = usePalette();
  const kind = step.kind.startsWith('stop-') ? 'stop' : (step.kind as ManeuverKind);
  return (
    <View style={styles.row}>
      <Icon name={MANEUVER_ICON[kind]} size={isNext ? 56 : 32} color={text} />
      <View style={styles.texts}>
        <T w="semibold" size={isNext ? 34 : 19}>
          {step.distanceText}
        </T>
        <T size={isNext ? 21 : 17}>{step.instruction}</T>
      </View>
    </View>
  );
}

/** Saved and recent places, under a field that leads to the search. */
export function PlacesPanel({
  places,
  labels,
  act,
  onSearch,
}: Pick<CarHeadUnitProps['shown'], 'places'> & { labels: CarLabels; act: Act; onSearch(): void }) {
  return (
    <Panel>
      <ScreenAction icon="search" label={labels.search} onPress={onSearch} secondary />
      <PlaceRows places={places} none={labels.noDestinations} act={act} />
    </Panel>
  );
}

export function SearchPanel({
  search,
  labels,
  act,
  onDone,
}: Pick<CarHeadUnitProps['shown'], 'search'> & { labels: CarLabels; act: Act; onDone(): void }) {
  const { text, text2, surface } = usePalette();
  // The session sends each query back with its results, also one that the car's system asked for.
  const { query = '', results = [] } = search ?? {};
  const pick: Act = action => {
    act(action);
    onDone();
  };
  return (
    <Panel>
      <TextInput
        autoFocus
        value={query}
        placeholder={labels.searchHint}
        placeholderTextColor={text2}
        aria-label={labels.searchHint}
        onChangeText={text => act({ action: 'search', text })}
        style={[styles.field, { color: text, backgroundColor: surface }]}
      />
      <PlaceRows places={results} none={query.trim() ? labels.noResults : ''} act={pick} />
      <ScreenAction label={labels.close} onPress={onDone} secondary />
    </Panel>
  );
}

function PlaceRows({ places, none, act }: { places: CarPlaceItem[]; none: string; act: Act }) {
  if (places.length === 0) return none ? <T size={17}>{none}</T> : null;
  return (
    <ScrollView style={styles.list}>
      {places.map(({ id, kind, title, detail }) => (
        <Row
          key={`${kind} ${id}`}
          icon={PLACE_ICON[kind]}
          title={title}
          detail={detail}
          onPress={() => act({ action: 'go', id })}
        />
      ))}
    </ScrollView>
  );
}

function Row({
  icon,
  title,
  detail,
  onPress,
}: {
  icon: IconName;
  title: string;
  detail: string | null;
  onPress(): void;
}) {
  const { accent, text2 } = usePalette();
  return (
    <PressableFeedback role="button" aria-label={title} look="row" onPress={onPress} style={styles.row}>
      <Icon name={icon} size={28} color={accent} />
      <View style={styles.texts}>
        <T size={19} numberOfLines={1}>
          {title}
        </T>
        {detail ? (
          <T size={15} color={text2} numberOfLines={1}>
            {detail}
          </T>
        ) : null}
      </View>
    </PressableFeedback>
  );
}

/** The speed where the car draws it, and the camera ahead. */
export function SpeedPanel({ speed, hasSpeed }: { speed: CarSpeedRecord; hasSpeed: boolean }) {
  const { bad, text } = usePalette();
  const { speedKph, limitKph, over, unit, camera } = speed;
  const color = over ? bad.c : text;
  const inUnit = (kph: number) => `${kph} ${unit}`;
  return (
    <>
      {camera ? (
        <Panel>
          <T w="semibold" size={21} color={camera.slowDown ? bad.c : text}>
            {camera.title}
          </T>
          {camera.line ? <T size={17}>{camera.line}</T> : null}
          {camera.limitKph === null ? null : <T size={19}>{inUnit(camera.limitKph)}</T>}
        </Panel>
      ) : null}
      {hasSpeed && speedKph !== null ? (
        <Panel>
          <T w="semibold" size={34} color={color}>
            {speedKph}
          </T>
          <T size={15}>{limitKph === null ? unit : inUnit(limitKph)}</T>
        </Panel>
      ) : null}
    </>
  );
}

const styles = StyleSheet.create({
  panel: { padding: 16, gap: 10, borderRadius: Radius.rL, flexShrink: 1 },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 56 },
  texts: { flex: 1 },
  list: { flexShrink: 1 },
  field: { minHeight: 52, paddingHorizontal: 16, borderRadius: Radius.r, fontSize: 19 },
});
