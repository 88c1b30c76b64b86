import { StyleSheet, View } from 'react-native';
import Svg, { Circle, G, Path } from 'react-native-svg';
import { PUCK } from '../../config/mapGlyphs';
import { usePalette } from '../../theme/palette';

/** Points, with the tip at the origin: a drop whose head is a circle around (0, -32). */
const HEAD = { y: -32, r: 16, dot: 6 };
const TIP = 3;
const OUTLINE = 'M0 0C-4 -10 -16 -20 -16 -32A16 16 0 0 1 16 -32C16 -20 4 -10 0 0Z';
const RING = 2.5;
/** The same ring and dark edge as the position dot has, since this becomes the car's place. */
const { edge: EDGE } = PUCK;

const MARGIN = RING / 2 + EDGE + 1;
const BOX = {
  left: -HEAD.r - MARGIN,
  top: HEAD.y - HEAD.r - MARGIN,
  width: 2 * (HEAD.r + MARGIN),
  height: HEAD.r - HEAD.y + TIP + 2 * MARGIN,
};

/** The pin within a drawing, to be moved to the point that its tip marks. */
export function PlacingPinShape() {
  const { mapPin, puckRing, puckEdge } = usePalette();
  return (
    <G strokeLinejoin="round">
      <Path d={OUTLINE} fill="none" stroke={puckEdge} strokeWidth={RING + 2 * EDGE} />
      <Path d={OUTLINE} fill={mapPin} stroke={puckRing} strokeWidth={RING} />
      <Circle cy={HEAD.y} r={HEAD.dot} fill={puckRing} />
      <Circle r={TIP + RING / 2 + EDGE} fill={puckEdge} />
      <Circle r={TIP} fill={mapPin} stroke={puckRing} strokeWidth={RING} />
    </G>
  );
}

/** The pin with its tip on the centre of its parent. The map below takes all touches. */
export function PlacingPin() {
  const { left, top, width, height } = BOX;
  return (
    <View style={styles.pin}>
      <Svg width={width} height={height} viewBox={`${left} ${top} ${width} ${height}`}>
        <PlacingPinShape />
      </Svg>
    </View>
  );
}

const styles = StyleSheet.create({
  pin: {
    position: 'absolute',
    left: '50%',
    top: '50%',
    marginLeft: BOX.left,
    marginTop: BOX.top,
    pointerEvents: 'none',
  },
});
