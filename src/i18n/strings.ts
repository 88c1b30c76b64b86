import { commonEn } from './en/common';
import { developerEn } from './en/developer';
import { guideEn } from './en/guide';
import { mapsEn } from './en/maps';
import { placesEn } from './en/places';
import { positionEn } from './en/position';
import { routeEn } from './en/route';
import { settingsEn } from './en/settings';
import { sharingEn } from './en/sharing';
import { tripsEn } from './en/trips';
import { updatesEn } from './en/updates';
import { vehicleEn } from './en/vehicle';
import type { PlaceholderIn, StrayPlaceholders } from './placeholders';
import { commonUk } from './uk/common';
import { developerUk } from './uk/developer';
import { guideUk } from './uk/guide';
import { mapsUk } from './uk/maps';
import { placesUk } from './uk/places';
import { positionUk } from './uk/position';
import { routeUk } from './uk/route';
import { settingsUk } from './uk/settings';
import { sharingUk } from './uk/sharing';
import { tripsUk } from './uk/trips';
import { updatesUk } from './uk/updates';
import { vehicleUk } from './uk/vehicle';

const english = {
  ...commonEn,
  ...positionEn,
  ...placesEn,
  ...routeEn,
  ...mapsEn,
  ...updatesEn,
  ...vehicleEn,
  ...settingsEn,
  ...sharingEn,
  ...tripsEn,
  ...developerEn,
  ...guideEn,
};

const ukrainian = {
  ...commonUk,
  ...positionUk,
  ...placesUk,
  ...routeUk,
  ...mapsUk,
  ...updatesUk,
  ...vehicleUk,
  ...settingsUk,
  ...sharingUk,
  ...tripsUk,
  ...developerUk,
  ...guideUk,
};

export type TextKey = keyof typeof english;

/** Every text of one language, by key. */
export type StringTable = Readonly<Record<TextKey, string>>;

export const en: StringTable = english;

// The second half of the type names the keys whose Ukrainian has a placeholder too many: there must be none.
export const uk: StringTable & Record<StrayPlaceholders<typeof english, typeof ukrainian>, never> = ukrainian;

/** A word that may stand in braces in a text. */
export type Placeholder = PlaceholderIn<(typeof english)[TextKey]>;

/** Puts the values in the place of the text's placeholders. A value is never searched for placeholders itself. */
export function fill(text: string, values: { readonly [Word in Placeholder]?: string | number }): string {
  return text.replace(/\{([a-z]+)\}/g, (braced, word: Placeholder) => String(values[word] ?? braced));
}
