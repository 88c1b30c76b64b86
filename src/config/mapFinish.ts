import type { Language } from '../i18n/languages';
import type { Scheme } from '../theme/palette';
import { tintDarkStyle } from './mapDark';
import { withBlackLabels, withLabelLanguage, withStreetLabels } from './mapLabels';
import type { MapStyle } from './mapStyle';
import { type WorldOutline, withWorld } from './mapWorld';

/** The data credit in one line, for the app's own screens. No © is left alone at a line's end. */
export const MAP_CREDIT = '©\u00a0OpenStreetMap contributors · ©\u00a0OpenMapTiles';

/** The map's credit for the map view, which shows HTML. */
export const MAP_ATTRIBUTION =
  '<a href="https://www.openstreetmap.org/copyright">© OpenStreetMap contributors</a> ' +
  '<a href="https://openmaptiles.org/">© OpenMapTiles</a>';

export interface StyleWishes {
  scheme: Scheme;
  /** What lies outside the region; null leaves the map empty there. */
  world: WorldOutline | null;
  /** Left out where only the colours matter. */
  language?: Language;
}

/** Turns the map pack's style into the one the app draws, before the steps of a single screen. */
export function finishStyle(packed: MapStyle, { scheme, world, language }: StyleWishes): MapStyle {
  let style = withAttribution(packed);
  style = withStreetLabels(style);
  style = withWorld(style, world);
  if (language !== undefined) style = withLabelLanguage(style, language);
  return scheme === 'dark' ? tintDarkStyle(style) : withBlackLabels(style);
}

export function withAttribution(style: MapStyle): MapStyle {
  if (!style.sources) return style;
  const sources = Object.entries(style.sources).map(([id, source]) => [
    id,
    source.type === 'vector' && !source.attribution ? { ...source, attribution: MAP_ATTRIBUTION } : source,
  ]);
  return { ...style, sources: Object.fromEntries(sources) };
}
