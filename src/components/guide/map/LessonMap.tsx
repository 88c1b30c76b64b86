import { type ReactNode, useState } from 'react';
import { StyleSheet, View, type ViewProps } from 'react-native';
import Svg, { G, Path, Rect } from 'react-native-svg';
import { DRAWING_MAX_FONT_SCALE } from '../../../theme/fontScale';
import { BlurScope, BlurTarget } from '../../../theme/glass';
import { FontScaleLimit } from '../../../theme/text';
import { Radius } from '../../../theme/tokens';
import type { Rectangle } from './drawing';
import { useMapColors } from './useMapColors';

export interface MapFrameProps extends ViewProps {
  /** Width of the drawing, in its own units. */
  width: number;
  height: number;
  /** Below the panels, which blur it. */
  drawing: ReactNode;
  /** Told how many points a unit takes. */
  onScale?(pointsPerUnit: number): void;
  /** What lies over the map. */
  children?: ReactNode;
}

/** The frame of every lesson's map, as wide as the page. */
export function MapFrame({ width, height, drawing, onScale, children, style, ...view }: MapFrameProps) {
  const { land } = useMapColors();
  return (
    <BlurScope>
      <View
        {...view}
        onLayout={({ nativeEvent }) => onScale?.(nativeEvent.layout.width / width)}
        style={[styles.frame, { aspectRatio: width / height, backgroundColor: land }, style]}
      >
        <BlurTarget>
          <View style={styles.drawing}>{drawing}</View>
        </BlurTarget>
        <FontScaleLimit max={DRAWING_MAX_FONT_SCALE}>{children}</FontScaleLimit>
      </View>
    </BlurScope>
  );
}

/** Points per unit of a frame, with what its `onScale` takes. */
export const useScale = () => useState(1);

export interface MiniMapProps extends Omit<MapFrameProps, 'drawing'> {
  blocks?: readonly Rectangle[];
  parks?: readonly Rectangle[];
  /** Paths of the streets. */
  minor?: string;
  major?: string;
  /** What is drawn on the map. */
  marks?: ReactNode;
}

/** A small map that stands still. */
export function MiniMap({ blocks, parks, minor, major, marks, ...frame }: MiniMapProps) {
  const { width, height } = frame;
  return (
    <MapFrame
      {...frame}
      drawing={
        <Svg
          width="100%"
          height="100%"
          viewBox={`0 0 ${width} ${height}`}
          preserveAspectRatio="xMidYMid slice"
        >
          <Ground blocks={blocks} parks={parks} parkRadius={5} />
          <Streets minor={minor} major={major} />
          {marks}
        </Svg>
      }
    />
  );
}

interface GroundProps extends Pick<MiniMapProps, 'blocks' | 'parks'> {
  parkRadius?: number;
}

export function Ground({ blocks = [], parks = [], parkRadius = 6 }: GroundProps) {
  const { park, building } = useMapColors();
  const shape = ({ x, y, w, h }: Rectangle) => ({ x, y, width: w, height: h });
  return (
    <>
      {parks.map(place => (
        <Rect key={`${place.x} ${place.y}`} {...shape(place)} rx={parkRadius} fill={park} />
      ))}
      {blocks.map(place => (
        <Rect key={`${place.x} ${place.y}`} {...shape(place)} rx={3} fill={building} />
      ))}
    </>
  );
}

/** The large streets pass over the small ones, and each over the edges of its own kind. */
export function Streets({ minor, major }: Pick<MiniMapProps, 'minor' | 'major'>) {
  const colors = useMapColors();
  return (
    <G fill="none" strokeLinecap="round">
      {minor ? <Path d={minor} stroke={colors.minorCasing} strokeWidth={13} /> : null}
      {minor ? <Path d={minor} stroke={colors.minor} strokeWidth={10} /> : null}
      {major ? <Path d={major} stroke={colors.majorCasing} strokeWidth={17} /> : null}
      {major ? <Path d={major} stroke={colors.major} strokeWidth={13} /> : null}
    </G>
  );
}

const styles = StyleSheet.create({
  // Cut off on its own: a frame with more to show would scroll to a button that a screen reader comes to.
  drawing: { ...StyleSheet.absoluteFill, overflow: 'hidden' },
  frame: { width: '100%', borderRadius: Radius.rL, borderCurve: 'continuous', overflow: 'hidden' },
});
