import { memo, type ReactNode, useMemo, useState } from 'react';
import { type PointerEvent, StyleSheet, TextInput, View, type ViewStyle } from 'react-native';
import { I18nProvider, useT } from '../i18n/provider';
import { useColorScheme, useWindow } from '../platform/display';
import type { CarHeadUnitProps, CarNotice } from '../platform/modules/carScreen';
import { IconButton, ScreenAction } from '../theme/buttons';
import { Radius } from '../theme/measures';
import { usePalette } from '../theme/palette';
import { CarMapRoot } from './CarMap';
import { NoticePanel, PlacesPanel, RoutePanel, SearchPanel, SpeedPanel } from './CarPanels';
import { CarTouches } from './carTouches';

const MARGIN = 12;
/** Else the browser scrolls and zooms with the fingers itself. */
const TOUCH_LAYER: ViewStyle = { position: 'absolute', inset: 0, ...{ touchAction: 'none' } };

// Records come with every position; the map follows it by itself.
const StillMap = memo(CarMapRoot);

/** A car's screen as a head unit would draw it, with what a test needs below the picture. */
export function CarHeadUnit(props: CarHeadUnitProps) {
  return (
    <I18nProvider>
      <View style={styles.window}>
        <Picture {...props} />
        <TestStrip {...props} />
      </View>
    </I18nProvider>
  );
}

function Picture({ kind, shown, act, gesture, show }: CarHeadUnitProps) {
  const { labels, route, speed, notice, places, search, voiceMuted, recentre, page } = shown;
  const { t } = useT();
  const dark = useColorScheme() === 'dark';
  const { width } = useWindow();
  const columnWidth = Math.min(420, Math.max(280, Math.round(0.36 * width)));
  const insets = useMemo(() => ({ left: columnWidth + 2 * MARGIN }), [columnWidth]);
  const [closed, setClosed] = useState<CarNotice | null>(null);
  const toMap = () => show({ page: 'map' });
  return (
    <View style={styles.picture}>
      <StillMap dark={dark} insets={insets} cameraSign />
      <TouchLayer gesture={gesture} />
      {labels ? (
        <View style={[styles.column, { width: columnWidth }]}>
          {notice && notice !== closed ? (
            <NoticePanel notice={notice} act={act} onClose={() => setClosed(notice)} />
          ) : null}
          {page === 'search' ? (
            <SearchPanel search={search} labels={labels} act={act} onDone={toMap} />
          ) : route ? (
            <RoutePanel route={route} labels={labels} act={act} />
          ) : (
            <PlacesPanel
              places={places}
              labels={labels}
              act={act}
              onSearch={() => show({ page: 'search', search: null })}
            />
          )}
        </View>
      ) : null}
      <View style={styles.corner}>
        {speed ? <SpeedPanel speed={speed} hasSpeed={kind === 'androidAuto'} /> : null}
        {voiceMuted === null ? null : (
          <IconButton
            icon={voiceMuted ? 'volume_off' : 'volume_up'}
            label={t(voiceMuted ? 'voiceOff' : 'voiceOn')}
            onPress={() => act({ action: 'toggle-voice' })}
            filled
          />
        )}
        {recentre ? (
          <IconButton
            icon="my_location"
            label={t('follow')}
            onPress={() => gesture({ kind: 'recentre' })}
            filled
          />
        ) : null}
      </View>
    </View>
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
  return (
    <View
      style={TOUCH_LAYER}
      onPointerDown={event => touches.down(touch(event))}
      onPointerMove={event => touches.move(touch(event))}
      onPointerUp={event => touches.up(touch(event))}
      onPointerCancel={event => touches.cancel(touch(event))}
      onPointerLeave={event => touches.cancel(touch(event))}
    />
  );
}

/** What no car has: a drive without driving, and a place that another app asks for. */
function TestStrip({ act, ask }: CarHeadUnitProps) {
  const { language } = useT();
  const { text, text2, surface, bg } = usePalette();
  const [uri, setUri] = useState('');
  const isUkrainian = language === 'uk';
  return (
    <View style={[styles.strip, { backgroundColor: bg }]}>
      <ScreenAction
        label={isUkrainian ? 'Тестова поїздка' : 'Test drive'}
        onPress={() => act({ action: 'test-drive' })}
        compact
      />
      <TextInput
        value={uri}
        onChangeText={setUri}
        placeholder="geo:46.4846,30.7326"
        placeholderTextColor={text2}
        aria-label={isUkrainian ? 'Посилання на місце' : 'Link to a place'}
        autoCapitalize="none"
        autoCorrect={false}
        style={[styles.field, { color: text, backgroundColor: surface }]}
      />
      <ScreenAction
        label={isUkrainian ? 'Запитати' : 'Ask for it'}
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
    left: MARGIN,
    top: MARGIN,
    bottom: MARGIN,
    gap: MARGIN,
    pointerEvents: 'box-none',
  },
  corner: {
    position: 'absolute',
    right: MARGIN,
    bottom: MARGIN,
    gap: MARGIN,
    alignItems: 'flex-end',
    pointerEvents: 'box-none',
  },
  strip: { flexDirection: 'row', alignItems: 'center', gap: MARGIN, padding: MARGIN },
  field: { flex: 1, minHeight: 40, paddingHorizontal: 12, borderRadius: Radius.r, fontSize: 15 },
});
