import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { cameraWords } from '../../services/speed/cameraWords';
import type { CameraWarning } from '../../services/speed/speedAlerts';
import { GlassFill } from '../../theme/glass';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { usePanelStyle } from '../overlay/HudKit';
import { PanelSign, RedFill } from './TooFast';

const WHITE = '#FFFFFF';

/** A speed camera ahead; red when the driver is too fast for it. The bar fills up on the way there. */
export function CameraCard({ camera }: { camera: CameraWarning }) {
  const { t, language } = useT();
  const { bad, text, line: track, signRing } = usePalette();
  const { title, line, red } = cameraWords(camera, t, language);
  const { limitKph, progress } = camera;
  const limit = limitKph === undefined ? undefined : fill(t('cameraLimit'), { limit: limitKph });
  const color = red ? bad.fg : text;
  return (
    <View
      role="alert"
      aria-label={[title, line, limit].filter(Boolean).join('. ')}
      accessible
      style={[usePanelStyle(), styles.card]}
    >
      <GlassFill radius={Radius.rL} />
      {red ? <RedFill radius={Radius.rL} /> : null}
      <View style={[styles.badge, { backgroundColor: signRing }]}>
        <Icon name="speed_camera" size={24} color={WHITE} />
      </View>
      <View style={styles.texts}>
        <T w="semibold" size={red ? 17 : 15} color={color}>
          {title}
        </T>
        {line ? (
          <T size={12} color={color}>
            {line}
          </T>
        ) : null}
      </View>
      {limitKph === undefined ? null : <PanelSign kph={limitKph} onRed={red} />}
      <View style={[styles.track, { backgroundColor: red ? 'rgba(255,255,255,0.25)' : track }]}>
        <View style={[styles.way, { width: `${Math.round(progress * 100)}%`, backgroundColor: color }]} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingTop: 10,
    paddingBottom: 14,
    paddingHorizontal: 14,
    borderRadius: Radius.rL,
  },
  badge: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 44,
    height: 44,
    borderWidth: 2.5,
    borderColor: WHITE,
    borderRadius: 14,
  },
  texts: { flex: 1, gap: 2 },
  track: { position: 'absolute', left: 20, right: 20, bottom: 5, height: 3, borderRadius: 1.5 },
  way: { height: 3, borderRadius: 1.5 },
});
