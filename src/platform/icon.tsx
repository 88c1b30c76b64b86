import Svg, { Path } from 'react-native-svg';
import { ICON_BOX, ICON_SHAPES } from './icon/shapes';

/** A Material Symbol by its name, in one colour. */
export function SymbolIcon({ name, size, color }: { name: string; size: number; color: string }) {
  const shape = ICON_SHAPES[name];
  if (!shape) console.error(`No icon is named "${name}": add it in scripts/drawIcons.ts`);
  return (
    <Svg width={size} height={size} viewBox={`0 0 ${ICON_BOX} ${ICON_BOX}`} aria-hidden>
      {shape ? <Path d={shape} fill={color} /> : null}
    </Svg>
  );
}
