import { CAR_COLOR } from '../../../config/mapGlyphs';
import { FALLBACK_PALETTE, type MapPalette } from '../../../config/mapPalette';
import { useMapPalette } from '../../../config/packStyle';
import { useColorScheme } from '../../../platform/display';
import type { Scheme } from '../../../theme/palette';

export type LessonMapColors = MapPalette & { car: string };

export const useScheme = (): Scheme => (useColorScheme() === 'dark' ? 'dark' : 'light');

/** The colours of the installed map, so that a lesson's map looks like the driver's own. */
export function useMapColors(): LessonMapColors {
  const scheme = useScheme();
  return { ...(useMapPalette(scheme) ?? FALLBACK_PALETTE[scheme]), car: CAR_COLOR[scheme] };
}
