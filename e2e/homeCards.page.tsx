// The cards of the home screen over a map, scene by scene, as the tests tell it.
import { type ReactNode, useState } from 'react';
import { flushSync } from 'react-dom';
import { StyleSheet, View } from 'react-native';
import { HomeOverlay } from '../src/components/home/HomeOverlay';
import { BottomBar } from '../src/components/hud/BottomBar';
import { CameraButton } from '../src/components/hud/CameraButton';
import { CameraCard } from '../src/components/hud/CameraCard';
import { HeldRouteCard } from '../src/components/hud/HeldRouteCard';
import { NoFixCard, PermissionCard } from '../src/components/hud/MissingPosition';
import { PinCard } from '../src/components/hud/PinCard';
import {
  ManualChip,
  ManualQuestionCard,
  OnTheWayCard,
  PlacingCard,
  PoseQuestionCard,
} from '../src/components/hud/PlacingCards';
import { RegionPromptCard } from '../src/components/hud/RegionPrompt';
import { StatusRow } from '../src/components/hud/StatusRow';
import { AtStopCard, PassedStopCard } from '../src/components/hud/StopCards';
import { OutageCard, SinceTrustedStrip, TrustAlertCard } from '../src/components/hud/TrustCards';
import { trustAlertText } from '../src/components/hud/trustTexts';
import { SaveConfirmation, TripUndoCard } from '../src/components/hud/UndoStrip';
import { MapSetup } from '../src/components/map/MapSetup';
import { MapSurface } from '../src/components/map/MapSurface';
import { Appear } from '../src/components/overlay/Appear';
import { HudChip } from '../src/components/overlay/HudKit';
import { PlacingPin } from '../src/components/overlay/PlacingPin';
import { navStatusFrom } from '../src/components/status/navStatus';
import { useHasUsableMap } from '../src/config/packStyle';
import { type I18nValue, useT } from '../src/i18n/provider';
import { fill } from '../src/i18n/strings';
import { useFocused } from '../src/platform/screens';
import { PositionProvider } from '../src/providers/position';
import type { ShownPosition } from '../src/services/position/shownPosition';
import { plainGuidance, plainRoute } from '../src/services/routing/testing/plainRoute';
import type { SpeedReading } from '../src/services/speed/speedAlerts';
import { MAP_MAX_FONT_SCALE } from '../src/theme/fontScale';
import { BlurScope, BlurTarget } from '../src/theme/glass';
import { type Palette, usePalette } from '../src/theme/palette';
import { FontScaleLimit } from '../src/theme/text';
import '../src/services/runtime/launchServices';
import { showScreens } from './show';

const ODESA = { lat: 46.4825, lon: 30.7233 };
const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
const nothing = () => {};

const GOOD: ShownPosition = {
  ...ODESA,
  accuracyM: 4,
  speedMps: 12,
  timestamp: Date.now(),
  source: 'fused',
  trust: 'TRUSTED',
};
const LOST: ShownPosition = {
  ...GOOD,
  accuracyM: 140,
  source: 'dr',
  trust: 'UNTRUSTED',
  lastTrustedFixAt: minutesAgo(74),
  distanceSinceTrustedM: 23_400,
  rawGnss: { lat: 45.1, lon: 33.9, accuracyM: 9, timestamp: 0 },
};
const manual = { placedAt: minutesAgo(80), confirmedAt: minutesAgo(75), asking: true };

const STOP = { ...ODESA, key: 'stop', name: 'АЗС «ОККО» на Люстдорфській дорозі', category: 'fuel' } as const;
const ROUTE = plainRoute({
  destination: { ...ODESA, name: 'Національний музей історії України' },
  guidance: plainGuidance({ progressAt: ODESA, remainingM: 128_400, remainingS: 7500, toNextM: 40 }),
});

interface Scene {
  position?: ShownPosition | null;
  speed?: SpeedReading;
  expanded?: boolean;
  top?: ReactNode;
  middle?: ReactNode;
  bottom?: ReactNode;
}

const SLOW: SpeedReading = { speedKph: 48, limitKph: 50, over: false };
const camera = { id: 1, distanceM: 430, progress: 0.35, slowDown: false };

function scenesOf(t: I18nValue['t'], palette: Palette): Record<string, Scene> {
  const nav = navStatusFrom(LOST, 'off', false, palette, t);
  return {
    idle: {},
    over: { speed: { speedKph: 118, limitKph: 90, over: true }, top: <CameraCard camera={camera} /> },
    camera: {
      speed: { speedKph: 72, over: true },
      top: <CameraCard camera={{ ...camera, limitKph: 50, slowDown: true }} />,
    },
    untrusted: {
      position: LOST,
      expanded: true,
      top: (
        <>
          <TrustAlertCard
            nav={nav}
            text={trustAlertText(nav, t)!}
            ghost={LOST.rawGnss}
            showingGhost={false}
            onToggleGhost={nothing}
          />
          <SinceTrustedStrip position={LOST} />
          <HudChip icon="gps_off" label={t('cutGps')} onPress={nothing} />
          <ManualChip manual={manual} onPlace={nothing} onForget={nothing} />
        </>
      ),
    },
    outage: {
      position: LOST,
      expanded: true,
      top: (
        <OutageCard
          outage={{ startedAt: minutesAgo(75), distanceM: 4300, errorM: 18, maxErrorM: 64, emulated: true }}
          onRestore={nothing}
        />
      ),
    },
    lost: {
      position: { ...LOST, trust: 'NO_FIX' },
      top: (
        <>
          <HudChip icon="location_on" label={t('placeOffer')} onPress={nothing} primary />
          <HudChip icon="bluetooth" label={t('obdFindingProtocol')} color={palette.warn.c} />
        </>
      ),
    },
    placing: {
      top: <PlacingCard step="position" hasHeading={false} onCancel={nothing} onNext={nothing} />,
      middle: <PlacingPin />,
    },
    heading: { top: <PlacingCard step="heading" hasHeading={false} onCancel={nothing} onNext={nothing} /> },
    manualQuestion: {
      position: { ...LOST, source: 'manual' },
      top: <ManualQuestionCard manual={manual} onAnswer={nothing} />,
    },
    poseQuestion: { top: <PoseQuestionCard distanceM={1500} onAnswer={nothing} /> },
    onTheWay: { top: <OnTheWayCard onClose={nothing} /> },
    region: {
      top: (
        <RegionPromptCard
          title={fill(t('regionOutsideTitle'), { region: t('mapsKyiv') })}
          body={fill(t('regionDownloadBody'), { region: t('mapsLviv'), size: '160 MB' })}
          action={{ label: t('download'), onPress: nothing }}
          onDismiss={nothing}
        />
      ),
    },
    permission: { position: null, speed: { over: false }, middle: <PermissionCard /> },
    noFix: { position: null, speed: { over: false }, middle: <NoFixCard onPlace={nothing} /> },
    atStop: {
      bottom: <AtStopCard route={{ ...ROUTE, atStop: { stop: STOP, atM: 0 } }} onEnd={nothing} />,
    },
    passedStop: {
      bottom: (
        <PassedStopCard route={{ ...ROUTE, passedStop: { stop: STOP, atDrivenM: 0, backDeltaS: 150 } }} />
      ),
    },
    undo: {
      top: <TripUndoCard undo={{ id: 1, kind: 'stop', name: STOP.name, undo: nothing }} />,
      bottom: <SaveConfirmation kind="home" replaced="Люстдорфська дорога, 140/1" onUndo={nothing} />,
    },
    pin: {
      bottom: (
        <PinCard
          pin={{ lat: 46.4515, lon: 30.7512 }}
          position={GOOD}
          onClose={nothing}
          onPlace={nothing}
          onRoute={nothing}
          onStop={nothing}
        />
      ),
    },
    heldRoute: {
      bottom: (
        <HeldRouteCard trusted={false} mayPlace onPlace={nothing} onCancel={nothing} onConfirm={nothing} />
      ),
    },
  };
}

function HomeCards() {
  const { t } = useT();
  const palette = usePalette();
  // As on the home screen itself, the cards are drawn again when they come back to the front.
  useFocused();
  const [name, setName] = useState('idle');
  const scenes = scenesOf(t, palette);
  cardsPage.scenes = Object.keys(scenes);
  cardsPage.show = scene => flushSync(() => setName(scene));
  const { position = GOOD, speed = SLOW, expanded = false, top, middle, bottom } = scenes[name];
  return (
    <BlurScope>
      <View style={StyleSheet.absoluteFill}>
        <BlurTarget>{useHasUsableMap() ? <StillMap /> : <MapSetup />}</BlurTarget>
        <FontScaleLimit max={MAP_MAX_FONT_SCALE}>
          {name === 'placing' ? <PlacingPin /> : null}
          <HomeOverlay
            top={
              <>
                <StatusRow
                  nav={navStatusFrom(position, 'off', false, palette, t)}
                  speed={speed}
                  expandable={position?.trust !== 'TRUSTED'}
                  expanded={expanded}
                  onToggle={nothing}
                />
                {top ? (
                  <Appear key={name} from="top" style={{ gap: 10 }}>
                    {top}
                  </Appear>
                ) : null}
              </>
            }
            middle={middle && name !== 'placing' ? <Appear from="none">{middle}</Appear> : null}
            bottom={
              bottom ? (
                <Appear key={name} from="bottom">
                  {bottom}
                </Appear>
              ) : null
            }
            controls={
              <>
                <CameraButton mode={name === 'pin' ? 'free' : 'follow'} onPress={nothing} />
                <BottomBar recording={name === 'over'} />
              </>
            }
          />
        </FontScaleLimit>
      </View>
    </BlurScope>
  );
}

const StillMap = () => <MapSurface camera={{ mode: 'free', headingUpRad: null }} />;

declare global {
  var cardsPage: { scenes: string[]; show(scene: string): void };
}

globalThis.cardsPage = {} as typeof cardsPage;
const Home = () => (
  <PositionProvider>
    <HomeCards />
  </PositionProvider>
);
showScreens({ index: Home, vehicle: () => 'Vehicle' });
