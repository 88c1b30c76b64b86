/*
 * Draws the panels of the car's screen: a notice, the next steps, the rest of the trip, a camera
 * ahead and the speed. Each component draws the record it is handed and keeps no state, so a
 * change shows only when the parent renders again with a new record. What the driver presses
 * leaves through `act` as an action, or through `onClose` where only the panel is to go. Fields
 * that are null or empty take their part of a panel with them.
 */
import { StyleSheet, View } from 'react-native';
import { SpeedLimitSign } from '../components/hud/SpeedLimitSign';
import { formatArrival, formatDistance, formatDurationS } from '../i18n/measures';
import { useT } from '../i18n/provider';
import type {
  CarHeadUnitProps,
  CarKind,
  CarLabels,
  CarNotice,
  CarRouteRecord,
  CarSpeedRecord,
  CarStep,
} from '../platform/modules/carScreen';
import type { ManeuverKind } from '../services/routing/maneuver';
import { MANEUVER_ICON } from '../services/voice/maneuverTexts';
import { Icon } from '../theme/icon';
import { usePalette } from '../theme/palette';
import { T } from '../theme/text';
import { Radius } from '../theme/tokens';
import { AnswerButton, CarButton, Panel, TextSize } from './carParts';

type Act = CarHeadUnitProps['act'];

/** What keeps the app from leading, with the driver's answers. */
export function NoticePanel({
  notice,
  labels,
  act,
  onClose,
}: {
  notice: CarNotice;
  labels: CarLabels;
  act: Act;
  onClose(): void;
}) {
  const { kind, title, text, action } = notice;
  // A held route is the one notice whose cross has a consequence: it sends 'cancel-held', which
  // gives up the waiting destination. With the other notices that have a cross, it only closes the
  // panel.
  const isHeld = kind === 'held-route';
  // Without a map there is nothing the car could ask for, so the answer just closes the notice,
  // and a cross beside it would do the same and is left out. A held route is confirmed; any other
  // kind leads to the permission.
  const answer = () => {
    if (kind === 'no-map') onClose();
    else act({ action: isHeld ? 'confirm-held' : 'permission' });
  };
  return (
    <Panel>
      <T w="semibold" size={TextSize.text}>
        {title}
      </T>
      <T size={TextSize.text}>{text}</T>
      <View style={styles.row}>
        <AnswerButton label={action} onPress={answer} />
        {kind === 'no-map' ? null : (
          <CarButton
            icon="close"
            label={isHeld ? labels.cancel : labels.close}
            onPress={isHeld ? () => act({ action: 'cancel-held' }) : onClose}
            onPanel
          />
        )}
      </View>
    </Panel>
  );
}

/** What to do next, or what the app is doing. Short, it leaves room for a notice: the arrow tells enough. */
export function GuidancePanel({ route, short }: { route: CarRouteRecord; short: boolean }) {
  const { surface } = usePalette();
  const { steps, message, status } = route;
  // Either may be undefined, as `steps` can be empty or hold one step. With no step the message
  // stands alone and takes the title's size, 26; under a step it is drawn at 24. The second step
  // is dropped when the panel is short.
  const [next, then] = steps;
  return (
    <Panel>
      {next ? <NextStep step={next} short={short} /> : null}
      {message ? (
        <View style={styles.row}>
          {status === 'arrived' ? <StepIcon kind="arrive" size={44} /> : null}
          <T w="semibold" size={next ? TextSize.text : TextSize.title} style={styles.texts}>
            {message}
          </T>
        </View>
      ) : null}
      {then && !short ? (
        <View style={[styles.row, styles.following, { backgroundColor: surface }]}>
          <StepIcon kind={then.kind} size={32} />
          <T w="medium" size={TextSize.text} style={styles.texts} fit={2}>
            {then.instruction}
          </T>
        </View>
      ) : null}
    </Panel>
  );
}

/**
 * Shortened, it keeps the arrow and the distance and gives up the instruction, which can take two
 * lines.
 */
function NextStep({ step, short }: { step: CarStep; short: boolean }) {
  return (
    <>
      <View style={styles.row}>
        <StepIcon kind={step.kind} size={68} />
        <T w="semibold" size={TextSize.huge} style={[styles.texts, styles.number]} fit>
          {step.distanceText}
        </T>
      </View>
      {short ? null : (
        <T w="semibold" size={TextSize.title} fit={2}>
          {step.instruction}
        </T>
      )}
    </>
  );
}

function StepIcon({ kind, size }: { kind: string; size: number }) {
  const { text } = usePalette();
  // All kinds that begin with 'stop-' share the one icon for 'stop'. The cast checks nothing: any
  // other kind must be a key of MANEUVER_ICON, or Icon gets no name.
  const known = kind.startsWith('stop-') ? 'stop' : (kind as ManeuverKind);
  return <Icon name={MANEUVER_ICON[known]} size={size} color={text} />;
}

/** How far it still is, and the way out. */
export function TripPanel({
  kind,
  route,
  labels,
  act,
}: {
  kind: CarKind;
  route: CarRouteRecord;
  labels: CarLabels;
  act: Act;
}) {
  const { t, language } = useT();
  const { text2 } = usePalette();
  // The figures are shown only while the status is 'active', but the button that ends the route
  // stays in every status. With stops A and B before C, CarPlay shows A as the goal and other cars
  // show C; without stops all show C.
  const { status, remainingM, remainingS, destinationName, stops } = route;
  // CarPlay is led from stop to stop.
  const goal = kind === 'carPlay' && stops.length > 0 ? stops[0].name : destinationName;
  // `remainingS` serves twice: here as a duration, and above it as a time of arrival counted from
  // now. That clock is read at render, so the arrival moves on only when the panel is drawn again.
  const way = `${formatDurationS(remainingS, t)} · ${formatDistance(remainingM, language)}`;
  return (
    <Panel>
      <View style={styles.row}>
        <View style={styles.texts}>
          {status === 'active' ? (
            <>
              <T w="semibold" size={TextSize.large} style={styles.number}>
                {formatArrival(remainingS, Date.now())}
              </T>
              <T size={TextSize.text} fit>
                {way}
              </T>
            </>
          ) : null}
          {goal ? (
            <T size={TextSize.small} color={text2} numberOfLines={1}>
              {goal}
            </T>
          ) : null}
        </View>
        <CarButton
          icon="close"
          label={labels.endRoute}
          onPress={() => act({ action: 'end-route' })}
          onPanel
        />
      </View>
    </Panel>
  );
}

/** A speed camera ahead; red when the car is too fast for it. */
export function CameraPanel({ camera }: { camera: NonNullable<CarSpeedRecord['camera']> }) {
  const { bad, text, surface } = usePalette();
  const { title, line, limitKph, slowDown, progress } = camera;
  // `slowDown` switches the ground, the text and the bar together; changing one alone could leave
  // text without contrast. A camera without a limit shows an icon in this colour in place of the
  // sign.
  const color = slowDown ? bad.fg : text;
  // `progress` is a fraction: 0.25 fills 25% of the track. The track hides what overflows, so a
  // value above 1 looks like a full bar.
  return (
    <Panel color={slowDown ? bad.c : undefined}>
      <View style={styles.row}>
        {limitKph === null ? (
          <Icon name="speed_camera" size={52} color={color} />
        ) : (
          <SpeedLimitSign kph={limitKph} size={60} />
        )}
        <View style={styles.texts}>
          <T w="semibold" size={line ? TextSize.title : TextSize.text} color={color} fit={2}>
            {title}
          </T>
          {line ? (
            <T size={TextSize.text} color={color} fit>
              {line}
            </T>
          ) : null}
        </View>
      </View>
      <View style={[styles.track, { backgroundColor: slowDown ? bad.a : surface }]}>
        <View style={[styles.done, { backgroundColor: color, width: `${100 * progress}%` }]} />
      </View>
    </Panel>
  );
}

/** How fast the car goes, and may go. */
export function SpeedPanel({ speed: { speedKph, limitKph, over, unit } }: { speed: CarSpeedRecord }) {
  const { bad, text, text2 } = usePalette();
  // Without a speed the limit is not shown either. The test is for null, so a standing car still
  // shows 0.
  if (speedKph === null) return null;
  return (
    <Panel color={over ? bad.c : undefined}>
      <View style={styles.speed}>
        {limitKph === null ? null : <SpeedLimitSign kph={limitKph} size={56} />}
        <T
          w="semibold"
          size={TextSize.huge}
          color={over ? bad.fg : text}
          style={[styles.number, styles.speedNumber]}
        >
          {speedKph}
        </T>
        <T size={TextSize.small} color={over ? bad.fg : text2}>
          {unit}
        </T>
      </View>
    </Panel>
  );
}

/**
 * `texts` takes the width that icons and buttons leave in a row, which keeps the button of a trip
 * at the right edge however short the name is.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  texts: { flex: 1 },
  number: { letterSpacing: -1 },
  following: { padding: 8, borderRadius: Radius.r },
  track: { height: 6, borderRadius: 3, overflow: 'hidden' },
  done: { height: 6, borderRadius: 3 },
  speed: { alignItems: 'center', minWidth: 60 },
  speedNumber: { lineHeight: 52 },
});
