import { StyleSheet, View } from 'react-native';
import { formatDistance } from '../../i18n/measures';
import { useT } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import type { IconName } from '../../platform/symbolIcon';
import type { ShownPosition } from '../../services/position/shownPosition';
import { GlassFill } from '../../theme/glass';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import type { PlacingStep } from '../map/placingSteps';
import {
  CardActions,
  CardButton,
  CardLine,
  CHIP_MARGIN,
  HudCard,
  hud,
  usePanelStyle,
} from '../overlay/HudKit';
import { useAgeText } from './useAge';

/** A position that the driver set by hand. */
export type ManualPosition = NonNullable<ShownPosition['manual']>;

interface PlacingCardProps {
  step: NonNullable<PlacingStep>;
  /** The driver has said which way the car faces. */
  hasHeading: boolean;
  /** What to do now, where the map can tell more exactly. */
  hint?: TextKey;
  /** The step is not done yet. */
  disabled?: boolean;
  onCancel(): void;
  onNext(): void;
}

const STEPS: Record<NonNullable<PlacingStep>, { icon: IconName; title: TextKey; next: TextKey }> = {
  position: { icon: 'location_on', title: 'placeTitle', next: 'placeHere' },
  heading: { icon: 'navigation', title: 'placeHeadingTitle', next: 'placeConfirm' },
};

export function PlacingCard({ step, hasHeading, hint, disabled, onCancel, onNext }: PlacingCardProps) {
  const { t } = useT();
  const { accent, text2 } = usePalette();
  const { icon, title, next } = STEPS[step];
  const isFacing = step === 'heading';
  const usualHint = isFacing ? (hasHeading ? 'placeHeadingConfirm' : 'placeHeadingHint') : 'placeHint';
  return (
    <HudCard
      icon={icon}
      tone={{ a: `${accent}22`, c: accent }}
      title={t(title)}
      lines={<CardLine>{t(hint ?? usualHint)}</CardLine>}
    >
      <CardActions>
        <CardButton label={t('placeCancel')} color={text2} onPress={onCancel} wide />
        <CardButton
          label={t(next)}
          onPress={onNext}
          disabled={disabled ?? (isFacing && !hasHeading)}
          wide
          primary
        />
      </CardActions>
    </HudCard>
  );
}

interface ManualChipProps {
  manual: ManualPosition;
  /** Places the car anew. */
  onPlace?(): void;
  onForget(): void;
}

export function ManualChip({ manual, onPlace, onForget }: ManualChipProps) {
  const { t } = useT();
  const { text, text2 } = usePalette();
  const age = useAgeText(manual.confirmedAt);
  return (
    <View style={[usePanelStyle(), hud.chip, styles.chip]}>
      <GlassFill radius={Radius.pill} />
      <PressableFeedback
        role="button"
        disabled={!onPlace}
        hitSlop={CHIP_MARGIN}
        onPress={onPlace}
        style={styles.body}
      >
        <Icon name="location_on" size={16} color={text} />
        <View style={hud.fitBox}>
          <T w="semibold" size={13} fit>
            {fill(t('manualChip'), { age })}
          </T>
        </View>
      </PressableFeedback>
      <PressableFeedback role="button" aria-label={t('manualForget')} hitSlop={14} onPress={onForget}>
        <Icon name="close" size={16} color={text2} />
      </PressableFeedback>
    </View>
  );
}

interface ManualQuestionCardProps {
  manual: ManualPosition;
  onAnswer(yes: boolean): void;
}

export function ManualQuestionCard({ manual, onAnswer }: ManualQuestionCardProps) {
  const { t } = useT();
  const age = useAgeText(manual.confirmedAt);
  return (
    <QuestionCard
      icon="location_on"
      question={t('manualQuestion')}
      why={fill(t('manualQuestionWhy'), { age })}
      yes={t('manualYes')}
      onAnswer={onAnswer}
    />
  );
}

interface PoseQuestionCardProps {
  /** From where the car was parked to where the last fix puts it. */
  distanceM: number;
  /** The last fix came from satellites, not merely from Wi-Fi. */
  bySatellites?: boolean;
  onAnswer(yes: boolean): void;
}

export function PoseQuestionCard({ distanceM, bySatellites, onAnswer }: PoseQuestionCardProps) {
  const { t, language } = useT();
  return (
    <QuestionCard
      icon="directions_car"
      question={t('poseQuestion')}
      why={fill(t(bySatellites ? 'poseQuestionWhyGps' : 'poseQuestionWhy'), {
        d: formatDistance(distanceM, language),
      })}
      yes={t('poseYes')}
      onAnswer={onAnswer}
    />
  );
}

interface QuestionCardProps {
  icon: IconName;
  question: string;
  why: string;
  yes: string;
  onAnswer(yes: boolean): void;
}

/** Asks whether the dot is where the car is. */
function QuestionCard({ icon, question, why, yes, onAnswer }: QuestionCardProps) {
  const { t } = useT();
  const { warn } = usePalette();
  return (
    <HudCard icon={icon} tone={warn} title={question} lines={<CardLine>{why}</CardLine>}>
      <CardActions>
        <CardButton label={yes} onPress={() => onAnswer(true)} wide primary />
        <CardButton label={t('poseNo')} onPress={() => onAnswer(false)} wide />
      </CardActions>
    </HudCard>
  );
}

/** The app was started by the system after the car had left, so where it was parked says nothing. */
export function OnTheWayCard({ onClose }: { onClose(): void }) {
  const { t } = useT();
  const { warn } = usePalette();
  return (
    <HudCard
      icon="my_location"
      tone={warn}
      title={t('onTheWayTitle')}
      lines={<CardLine>{t('onTheWayBody')}</CardLine>}
      onClose={onClose}
    />
  );
}

const styles = StyleSheet.create({
  chip: { gap: 10, paddingRight: 12 },
  body: { flexDirection: 'row', alignItems: 'center', flexShrink: 1, gap: 8 },
});
