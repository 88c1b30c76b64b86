/** How far the user's text size may enlarge a text, by where the text stands. */
export const MAX_FONT_SCALE = 1.5;
export const INPUT_MAX_FONT_SCALE = 1.25;
/** Over the map, where cards must leave the road visible. */
export const MAP_MAX_FONT_SCALE = 1.3;
export const DRAWING_MAX_FONT_SCALE = 1.15;

/** Points; larger text grows by as many points as text of this size. */
const FULL_GROWTH_SIZE = 18;

/** The factor by which text of this size grows at a scale; titles need less help than small print. */
export function growth(scale: number, size: number): number {
  if (scale <= 1 || size <= FULL_GROWTH_SIZE) return scale;
  return 1 + ((scale - 1) * FULL_GROWTH_SIZE) / size;
}

/** The size and line height to draw. Both grow by the same factor, so lines keep their distance. */
export function scaledText(
  text: { fontSize: number; lineHeight?: number },
  scale: number,
): { fontSize: number; lineHeight?: number } {
  const factor = growth(scale, text.fontSize);
  const fontSize = text.fontSize * factor;
  return text.lineHeight === undefined ? { fontSize } : { fontSize, lineHeight: text.lineHeight * factor };
}
