import { type ComponentType, memo } from 'react';
import { formatDistance } from '../../i18n/measures';
import { useT } from '../../i18n/provider';
import { useScreens } from '../../platform/screens';
import { usePosition, usePositionPermission } from '../../providers/position';
import { sameBy, useNews, useRuntime } from '../../providers/runtime';
import { useAudioOutput } from '../../providers/useAudioOutput';
import { useRouteActions } from '../../providers/useRoute';
import { useSpeed, useSpeedAlerts } from '../../providers/useSpeedAlerts';
import { useTripUndo } from '../../services/navigation/tripUndo';
import { refusedFix } from '../../services/position/refusedFix';
import type { ShownPosition } from '../../services/position/shownPosition';
import type { Source } from '../../services/source';
import { shownCameraM } from '../../services/speed/cameraWords';
import type { SpeedAlertsSnapshot } from '../../services/speed/speedAlerts';
import { useVoiceButton, useVoiceVolume } from '../../services/voice/voiceSettings';
import { usePalette } from '../../theme/palette';
import { bannerContent } from '../hud/bannerContent';
import { CameraCard } from '../hud/CameraCard';
import { LocationChip, NoFixCard, PermissionCard } from '../hud/MissingPosition';
import {
  ManualChip,
  ManualQuestionCard,
  OnTheWayCard,
  PlacingCard,
  PoseQuestionCard,
} from '../hud/PlacingCards';
import { RegionPrompt } from '../hud/RegionPrompt';
import { RouteBanner } from '../hud/RouteBanner';
import { StatusRow } from '../hud/StatusRow';
import { CardText, ghostClaim, OutageCard, SinceTrustedStrip, TrustAlertCard } from '../hud/TrustCards';
import { trustAlertText } from '../hud/trustTexts';
import { TripUndoCard } from '../hud/UndoStrip';
import { Appear } from '../overlay/Appear';
import { HudCard, HudChip } from '../overlay/HudKit';
import { useDriveStatus, useNavStatus } from '../status/useNavStatus';
import type { HomeCards, TopCard } from './homeCards';
import type { HomeControls } from './useHome';
import { useShownRoute } from './useShownRoute';

/*
 * Each card reads the values that it shows by itself, so that a new position draws those cards alone. Whether a card is
 * there at all is decided in `homeCards`; for the moment in which it leaves, its values may be gone already.
 */

interface CardProps {
  home: HomeControls;
}

export function TopCards({ allCards, home }: { allCards: Source<HomeCards>; home: HomeControls }) {
  const cards = useNews(allCards, isSameTop);
  return (
    <>
      <Status home={home} cards={cards} />
      {cards.top.map(name => {
        const Card = CARDS[name];
        if (MOVES_ITSELF.includes(name)) return <Card key={name} home={home} />;
        return (
          <Appear key={name} from="top">
            <Still name={name} home={home} />
          </Appear>
        );
      })}
    </>
  );
}

const isSameTop = sameBy(({ top, expandable, expanded }: HomeCards) => [top.join(), expandable, expanded]);

/** What comes and goes beside a card moves it, but doesn't draw its content again. */
const Still = memo(function Still({ name, home }: CardProps & { name: TopCard }) {
  const Card = CARDS[name];
  return <Card home={home} />;
});

const CARDS: Record<TopCard, ComponentType<CardProps>> = {
  tourHelp: TourHelp,
  outage: Outage,
  trustAlert: TrustAlert,
  sinceTrusted: SinceTrusted,
  cutGps: CutGps,
  manualChip: Manual,
  region: RegionPrompt,
  placing: PlacingSteps,
  placeOffer: PlaceOffer,
  locationOff: LocationChip,
  manualQuestion: ManualQuestion,
  onTheWay: OnTheWay,
  poseQuestion: PoseQuestion,
  protocol: Protocol,
  banner: Banner,
  undo: Undo,
  camera: Camera,
};

const MOVES_ITSELF: TopCard[] = ['sinceTrusted', 'region', 'undo'];

function Status({ home, cards: { expandable, expanded } }: CardProps & { cards: HomeCards }) {
  return (
    <StatusRow
      nav={useDriveStatus(position => [position && Math.round(position.accuracyM)])}
      speed={useSpeed({ besideCamera: !home.placing.step })}
      expandable={expandable}
      expanded={expanded}
      onToggle={home.toggleStatus}
    />
  );
}

function TourHelp() {
  const { t } = useT();
  const { icon, color } = useNavStatus();
  return <HudCard icon={icon} tone={color} lines={<CardText>{t('tourStatusExplain')}</CardText>} />;
}

function Outage() {
  const { position } = useRuntime();
  const outage = usePosition()?.simulatedOutage;
  return outage && <OutageCard outage={outage} onRestore={() => position.setSimulatedOutage(false)} />;
}

function TrustAlert({ home }: CardProps) {
  const words = useT();
  const { permission } = usePositionPermission();
  const nav = useDriveStatus(position => {
    const ghost = refusedFix(position);
    return [position && ghost && ghostClaim(position, ghost, words)];
  });
  const isOff = permission?.granted === false;
  const text = isOff ? words.t('locationNeeded') : trustAlertText(nav, words.t);
  if (!text) return null;
  return (
    <TrustAlertCard
      nav={nav}
      text={text}
      ghost={isOff ? null : refusedFix(nav.position)}
      showingGhost={home.showsGhost}
      onToggleGhost={home.toggleGhost}
    />
  );
}

function SinceTrusted() {
  const { language } = useT();
  const isSame = sameBy((position: ShownPosition | null) => {
    const { trust, manual, simulatedOutage, lastTrustedFixAt, distanceSinceTrustedM = 0 } = position ?? {};
    const isOld = trust !== 'TRUSTED' && !manual && !simulatedOutage;
    return [isOld, isOld && lastTrustedFixAt, isOld && formatDistance(distanceSinceTrustedM, language)];
  });
  const position = useNews(useRuntime().position, isSame);
  return position && <SinceTrustedStrip position={position} />;
}

function CutGps() {
  const { t } = useT();
  const { position } = useRuntime();
  return <HudChip icon="gps_off" label={t('cutGps')} onPress={() => position.setSimulatedOutage(true)} />;
}

function Manual({ home: { placing } }: CardProps) {
  const manual = useManual();
  return (
    manual && (
      <ManualChip manual={manual} onPlace={() => placing.start()} onForget={() => placing.forgetManual()} />
    )
  );
}

function PlacingSteps({ home: { placing } }: CardProps) {
  const { step, hasHeading, stop, placeHere, finish } = placing;
  return (
    step && (
      <PlacingCard
        step={step}
        hasHeading={hasHeading}
        onCancel={stop}
        onNext={step === 'position' ? placeHere : finish}
      />
    )
  );
}

function PlaceOffer({ home: { placing } }: CardProps) {
  const { t } = useT();
  return <HudChip icon="location_on" label={t('placeOffer')} onPress={() => placing.start()} primary />;
}

function ManualQuestion({ home: { placing } }: CardProps) {
  const { position } = useRuntime();
  const manual = useManual();
  const answer = (yes: boolean) => (yes ? position.answerManual(true) : placing.forgetManual(true));
  return manual && <ManualQuestionCard manual={manual} onAnswer={answer} />;
}

function useManual() {
  return useNews(useRuntime().position, isSameManual)?.manual;
}

const isSameManual = sameBy((position: ShownPosition | null) => [position?.manual?.confirmedAt]);

function OnTheWay() {
  const { onTheWay } = useRuntime();
  return <OnTheWayCard onClose={() => onTheWay.clear()} />;
}

function PoseQuestion({ home: { placing } }: CardProps) {
  const { position } = useRuntime();
  const shown = useNews(position, isSameQuestion);
  if (!shown?.poseQuestion) return null;
  // Wi-Fi is only asked while the satellites are silent.
  const bySatellites = shown.trust !== 'NO_FIX';
  const answer = (yes: boolean) => {
    const seenAt = bySatellites ? position.getSnapshot()?.rawGnss : undefined;
    position.answerPose(yes);
    if (!yes) placing.start(seenAt);
  };
  const { distanceM } = shown.poseQuestion;
  return <PoseQuestionCard distanceM={distanceM} bySatellites={bySatellites} onAnswer={answer} />;
}

const isSameQuestion = sameBy((position: ShownPosition | null) => [
  position?.poseQuestion?.distanceM,
  position?.trust,
]);

function Protocol() {
  const { t } = useT();
  const { warn } = usePalette();
  return <HudChip icon="bluetooth" label={t('obdFindingProtocol')} color={warn.c} />;
}

function Banner() {
  const words = useT();
  const route = useShownRoute((route, nowMs) => [
    route.status,
    route.replanning,
    route.findingAlternatives,
    bannerContent(route, nowMs, words),
  ]);
  const { stopRoute } = useRouteActions();
  const [isMuted, toggle] = useVoiceButton();
  const hasVolume = useVoiceVolume() > 0;
  const { offPhone } = useAudioOutput(route?.status === 'active');
  return (
    route && (
      <RouteBanner
        route={route}
        onStop={stopRoute}
        muted={isMuted}
        onToggleVoice={hasVolume ? toggle : undefined}
        offPhone={offPhone}
      />
    )
  );
}

function Undo() {
  const undo = useTripUndo();
  return (
    undo && (
      <Appear key={undo.id} from="top">
        <TripUndoCard undo={undo} />
      </Appear>
    )
  );
}

function Camera() {
  const { camera } = useSpeedAlerts(isSameWarning);
  return camera && <CameraCard camera={camera} />;
}

const isSameWarning = sameBy(({ camera }: SpeedAlertsSnapshot) => {
  const { id, distanceM = 0, progress = 0, limitKph, slowDown } = camera ?? {};
  return [id, shownCameraM(distanceM), Math.round(100 * progress), limitKph, slowDown];
});

export function MiddleCard({ name }: { name: HomeCards['middle'] }) {
  const { push } = useScreens();
  if (!name) return null;
  return (
    <Appear key={name} from="none">
      {name === 'noFix' ? (
        <NoFixCard onPlace={() => push('/route', { locating: '1' })} />
      ) : (
        <PermissionCard />
      )}
    </Appear>
  );
}
