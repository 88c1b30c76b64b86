import type { StringTable, TextKey } from './strings';

/** A place's own name, and its English one where it has one. */
export interface PlaceNames {
  name: string;
  nameEn: string | null;
}

/** All that the app knows of one language. */
export interface LanguageRecord {
  texts: StringTable;
  /** What the settings call it. */
  label: TextKey;
  /** The tag by which a device finds a voice for it. */
  speechTag: string;
  /** Phones set to these languages speak this one, unless the user chose another. */
  spokenFor: readonly string[];
  decimalMark: '.' | ',';
  units: { m: string; km: string };
  /** Clockwise from north. */
  compassPoints: readonly [string, string, string, string, string, string, string, string];
  /** Which of a place's two names its speakers read, where the place has both. */
  placeName: keyof PlaceNames;
  /** The names to show in map tiles and in the outline of the world: the first that a place has. */
  tileNames: readonly string[];
  outlineNames: readonly string[];
  /** Kinds of places by tag, for those that the texts don't name: the map's own words for them are English. */
  placeKinds: Readonly<Record<string, string>>;
}
