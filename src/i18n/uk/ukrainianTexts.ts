/*
 * Merges the Ukrainian texts of all these modules into one flat object.
 */
import { commonUk } from './common';
import { developerUk } from './developer';
import { guideUk } from './guide';
import { mapsUk } from './maps';
import { placesUk } from './places';
import { positionUk } from './position';
import { routeUk } from './route';
import { settingsUk } from './settings';
import { sharingUk } from './sharing';
import { tripsUk } from './trips';
import { updatesUk } from './updates';
import { vehicleUk } from './vehicle';

/**
 * If two modules held the same key, the later spread would replace the earlier text without an
 * error.
 */
export const ukrainianTexts = {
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
