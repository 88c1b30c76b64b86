import Svg, { Path } from 'react-native-svg';
import { ICON_BOX, ICON_SHAPES } from './symbolIcon/shapes';

/** Material Symbols names. More of them: add them in scripts/drawIcons.ts. */
export type IconName = keyof typeof ICON_SHAPES;

/** Draws an icon in one colour. */
export function SymbolIcon({ name, size, color }: { name: IconName; size: number; color: string }) {
  return (
    <Svg width={size} height={size} viewBox={`0 0 ${ICON_BOX} ${ICON_BOX}`} aria-hidden>
      <Path d={ICON_SHAPES[name]} fill={color} />
    </Svg>
  );
}
