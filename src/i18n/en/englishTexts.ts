/*
 * Joins the English text groups into one flat table, so a text is found by its key alone, without
 * knowing which group holds it. The price is that the groups share one space of keys, which is why
 * many keys carry a prefix such as ob, tour or lesson. A new group needs both an import and a
 * spread below.
 */
import { commonEn } from './common';
import { developerEn } from './developer';
import { guideEn } from './guide';
import { mapsEn } from './maps';
import { placesEn } from './places';
import { positionEn } from './position';
import { routeEn } from './route';
import { settingsEn } from './settings';
import { sharingEn } from './sharing';
import { tripsEn } from './trips';
import { updatesEn } from './updates';
import { vehicleEn } from './vehicle';

/**
 * The order of the spreads decides which text wins when two groups use the same key: the later one
 * replaces the earlier without a compile error. If guideEn gained a key named back, its text would
 * replace "Back" from commonEn wherever that key is shown, because guideEn is spread last. So
 * check a new key against the other groups before adding it. The table is built once, when the
 * module loads.
 */
export const englishTexts = {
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
