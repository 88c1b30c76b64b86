import { memo, type ReactNode, useMemo, useState } from 'react';
import { type PointerEvent, StyleSheet, TextInput, View, type ViewStyle } from 'react-native';
import { I18nProvider, useT } from '../i18n/provider';
import { useColorScheme, useWindow } from '../platform/display';
import type { CarHeadUnitProps, CarNotice } from '../platform/modules/carScreen';
import { ScreenAction } from '../theme/buttons';
import { usePalette } from '../theme/palette';
import { FontScaleLimit } from '../theme/text';
import { Font, Radius } from '../theme/tokens';
import { PlacesList, RoutesList, SearchList } from './CarLists';
import { CarMapRoot } from './CarMap';
import { CameraPanel, GuidancePanel, NoticePanel, SpeedPanel, TripPanel } from './CarPanels';
import { CarButton, GAP, TOUCH } from './carParts';
import { CarTouches } from './carTouches';

/** A window lower than this has no room for all panels at once. */
const ROOMY_FROM = 600;
/** How far a wheel turns, in its own units, for one zoom level. */
const WHEEL_PER_ZOOM = 300;
/** Keeps the browser from scrolling and zooming with the fingers itself. */
const TOUCH_LAYER: ViewStyle = { position: 'absolute', inset: 0, touchAction: 'none' };

const NEW_SEARCH = { page: 'search', query: '', search: null } as const;

// Records come with every position; the map follows it by itself.
const StillMap = memo(CarMapRoot);

/** A car's screen as a head unit would draw it, with what a test needs below the picture. */
export function CarHeadUnit(props: CarHeadUnitProps) {
  return (
    <I18nProvider>
      <FontScaleLimit max={1}>
        <View style={styles.window}>
          <Picture {...props} />
          <TestStrip {...props} />
        </View>
      </FontScaleLimit>
    </I18nProvider>
  );
}

function Picture(props: CarHeadUnitProps) {
  const { kind, shown, act, gesture, show } = props;
  const { route, speed, voiceMuted, recentre, labels, page } = shown;
  const { t } = useT();
  const dark = useColorScheme() === 'dark';
  const { width } = useWindow();
  const columnWidth = Math.min(420, Math.max(340, Math.round(0.36 * width)));
  const isCovered = route !== null || page !== 'map';
  // The buttons lie along the top.
  const insets = useMemo(
    () => ({ top: TOUCH + GAP, left: isCovered ? columnWidth + GAP : 0 }),
    [isCovered, columnWidth],
  );
  return (
    <View style={styles.picture}>
      <StillMap dark={dark} insets={insets} cameraSign />
      <TouchLayer gesture={gesture} />
      <View style={[styles.column, { width: columnWidth }]}>{labels ? <Column {...props} /> : null}</View>
      <View style={styles.buttons}>
        {recentre ? (
          <CarButton icon="my_location" label={t('follow')} onPress={() => gesture({ kind: 'recentre' })} />
        ) : null}
        {labels && route && route.alternatives.length > 0 ? (
          <CarButton icon="alt_route" label={labels.routes} onPress={() => show({ page: 'routes' })} />
        ) : null}
        {labels && route ? (
          <CarButton icon="search" label={labels.search} onPress={() => show(NEW_SEARCH)} />
        ) : null}
        {voiceMuted === null ? null : (
          <CarButton
            icon={voiceMuted ? 'volume_off' : 'volume_up'}
            label={t(voiceMuted ? 'voiceOff' : 'voiceOn')}
            onPress={() => act({ action: 'toggle-voice' })}
          />
        )}
      </View>
      <View style={styles.speed}>
        {speed && kind === 'androidAuto' ? <SpeedPanel speed={speed} /> : null}
      </View>
    </View>
  );
}

/** What lies over the left of the map: a list, or the drive. */
function Column({ kind, shown, act, show }: CarHeadUnitProps) {
  const { route, speed, notice, places, query, search, page } = shown;
  const labels = shown.labels!;
  const { height } = useWindow();
  const [closed, setClosed] = useState<CarNotice | null>(null);
  const list = { labels, act, onDone: () => show({ page: 'map' }) };
  if (page === 'search') return <SearchList {...list} query={query} search={search} />;
  if (page === 'places') return <PlacesList {...list} places={places} />;
  if (page === 'routes' && route) return <RoutesList {...list} route={route} />;

  const isLow = height < ROOMY_FROM;
  const isNoticed = notice !== null && notice !== closed;
  const camera = speed?.camera;
  const warning = isNoticed ? (
    <NoticePanel notice={notice} labels={labels} act={act} onClose={() => setClosed(notice)} />
  ) : camera ? (
    <CameraPanel camera={camera} />
  ) : null;
  if (route) {
    return (
      <>
        <GuidancePanel route={route} short={isLow && isNoticed} />
        {warning}
        {warning && isLow ? null : <TripPanel kind={kind} route={route} labels={labels} act={act} />}
      </>
    );
  }
  return (
    <>
      {warning}
      <View style={styles.ways}>
        <CarButton icon="search" label={labels.search} onPress={() => show(NEW_SEARCH)} wide />
        <CarButton icon="star" label={labels.destinations} onPress={() => show({ page: 'places' })} wide />
      </View>
    </>
  );
}

/** Takes all touches, as a car does: the map below is told what they mean. */
function TouchLayer({ gesture }: Pick<CarHeadUnitProps, 'gesture'>): ReactNode {
  const [touches] = useState(() => new CarTouches(gesture));
  const touch = ({ nativeEvent: { pointerId, offsetX, offsetY } }: PointerEvent) => ({
    id: pointerId,
    x: offsetX,
    y: offsetY,
    atMs: Date.now(),
  });
  // A mouse has no second finger to zoom with.
  const onWheel = ({ nativeEvent: { deltaY, offsetX, offsetY } }: { nativeEvent: WheelEvent }) =>
    gesture({ kind: 'scale', factor: 2 ** (-deltaY / WHEEL_PER_ZOOM), x: offsetX, y: offsetY });
  return (
    <View
      style={TOUCH_LAYER}
      onPointerDown={event => touches.down(touch(event))}
      onPointerMove={event => touches.move(touch(event))}
      onPointerUp={event => touches.up(touch(event))}
      onPointerCancel={event => touches.cancel(touch(event))}
      onPointerLeave={event => touches.cancel(touch(event))}
      onWheel={onWheel}
    />
  );
}

/** What no car has: a drive without driving, and a place that another app asks for. */
function TestStrip({ act, ask }: CarHeadUnitProps) {
  const { t } = useT();
  const { text, text2, surface, bg } = usePalette();
  const [uri, setUri] = useState('');
  return (
    <View style={[styles.strip, { backgroundColor: bg }]}>
      <ScreenAction label={t('carTestDrive')} onPress={() => act({ action: 'test-drive' })} compact />
      <TextInput
        value={uri}
        onChangeText={setUri}
        placeholder="geo:46.4846,30.7326"
        placeholderTextColor={text2}
        aria-label={t('carPlaceLink')}
        autoCapitalize="none"
        autoCorrect={false}
        style={[styles.field, { color: text, backgroundColor: surface }]}
      />
      <ScreenAction
        label={t('carAskForPlace')}
        onPress={() => ask(uri)}
        disabled={!uri.trim()}
        secondary
        compact
      />
    </View>
  );
}

const styles = StyleSheet.create({
  window: { flex: 1 },
  picture: { flex: 1, overflow: 'hidden' },
  column: {
    position: 'absolute',
    left: GAP,
    top: GAP,
    bottom: GAP,
    gap: GAP,
    pointerEvents: 'box-none',
  },
  ways: { gap: GAP, alignItems: 'flex-start', pointerEvents: 'box-none' },
  buttons: {
    position: 'absolute',
    right: GAP,
    top: GAP,
    flexDirection: 'row',
    gap: GAP,
    pointerEvents: 'box-none',
  },
  speed: { position: 'absolute', right: GAP, bottom: GAP, pointerEvents: 'none' },
  strip: { flexDirection: 'row', alignItems: 'center', gap: GAP, paddingHorizontal: GAP, paddingVertical: 6 },
  field: {
    flex: 1,
    minHeight: 36,
    paddingHorizontal: 12,
    borderRadius: Radius.r,
    fontFamily: Font.regular,
    fontSize: 15,
  },
});
