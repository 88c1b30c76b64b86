import type { Ref } from 'react';
import { StyleSheet, type View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import type { IconName } from '../../platform/symbolIcon';
import { GlassFill } from '../../theme/glass';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import type { CameraMode } from '../map/camera/cameraMode';
import { usePanelStyle } from '../overlay/HudKit';

/** Points; the map's credit stands beside it. */
export const CAMERA_BUTTON_SIZE = 52;

const MODES: Record<CameraMode, { icon: IconName; label: TextKey }> = {
  follow: { icon: 'my_location', label: 'follow' },
  'follow-heading': { icon: 'navigation', label: 'followHeading' },
  free: { icon: 'location_searching', label: 'free' },
};

export interface CameraButtonProps {
  mode: CameraMode;
  onPress(): void;
  ref?: Ref<View>;
}

/** How the map's view follows the car, and the way to the next mode. */
export function CameraButton({ mode, onPress, ref }: CameraButtonProps) {
  const { t } = useT();
  const { text2, accent } = usePalette();
  const { icon, label } = MODES[mode];
  const isFree = mode === 'free';
  return (
    <PressableFeedback
      ref={ref}
      role="button"
      aria-label={isFree ? `${t(label)}, ${t('tapToFollow')}` : t(label)}
      onPress={onPress}
      style={[usePanelStyle(), styles.button]}
    >
      <GlassFill radius={CAMERA_BUTTON_SIZE / 2} />
      <Icon name={icon} size={24} color={isFree ? text2 : accent} />
    </PressableFeedback>
  );
}

const styles = StyleSheet.create({
  button: {
    alignSelf: 'flex-end',
    alignItems: 'center',
    justifyContent: 'center',
    width: CAMERA_BUTTON_SIZE,
    height: CAMERA_BUTTON_SIZE,
    borderRadius: CAMERA_BUTTON_SIZE / 2,
  },
});
