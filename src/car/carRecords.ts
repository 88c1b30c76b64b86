import type { Translate, Words } from '../i18n/provider';
import type { Place } from '../nav/search/place';
import type { CarLabels, CarNotice, CarPlaceItem, CarSpeedRecord } from '../platform/modules/carScreen';
import type { PlacesSnapshot } from '../providers/places';
import { cameraWords, speedBesideCard } from '../services/speed/cameraWords';
import type { CameraWarning, SpeedAlertsSnapshot } from '../services/speed/speedAlerts';

/** The words of the car's own buttons and lists. */
export function carLabels(t: Translate): CarLabels {
  return {
    endRoute: t('stopGuidance'),
    destinations: t('carDestinations'),
    saved: t('savedPlaces'),
    recent: t('recentPlaces'),
    noDestinations: t('carNoDestinations'),
    search: t('carSearch'),
    searchHint: t('searchPlaces'),
    noResults: t('noSearchResults'),
    checkPhone: t('carCheckPhone'),
    notification: t('carNotification'),
    routes: t('carRoutes'),
    thisRoute: t('carThisRoute'),
    cancel: t('cancel'),
    close: t('close'),
  };
}

export function carSpeed({ speed, camera }: SpeedAlertsSnapshot, words: Words): CarSpeedRecord {
  const { speedKph = null, limitKph = null, over } = speedBesideCard(speed, camera);
  const unit = words.t('speed');
  return { speedKph, limitKph, over, unit, camera: camera && carCamera(camera, words) };
}

function carCamera(camera: CameraWarning, { t, language }: Words): CarSpeedRecord['camera'] {
  const { id, limitKph = null, progress } = camera;
  const { title, line = null, red } = cameraWords(camera, t, language);
  return { id, title, line, limitKph, slowDown: red, progress };
}

/** A place that is both saved and recent stands in both lists. */
export function carPlaces({ saved, recent }: PlacesSnapshot): CarPlaceItem[] {
  return [
    ...saved.map(({ id, title, detail, kind }) => ({ id, title, detail, kind })),
    ...recent.map(({ id, title, detail }) => ({ id, title, detail, kind: 'recent' as const })),
  ];
}

/** `away` says how far a place is, if that is known. */
export function carResults(places: readonly Place[], away: (place: Place) => string | null): CarPlaceItem[] {
  return places.map(place => {
    const detail = [place.detail, away(place)].filter(Boolean).join(' · ') || null;
    return { id: place.id, title: place.title, detail, kind: 'result' };
  });
}

export interface NoticeReasons {
  hasMap: boolean;
  /** Null until the system has answered. */
  located: boolean | null;
  /** A destination waits for the driver's word. */
  isHeld: boolean;
  /** The position is trusted or was set by hand. */
  isPositionSet: boolean;
  phoneFree: boolean;
}

/** The one thing that most keeps the driver from being led. */
export function carNotice(reasons: NoticeReasons, t: Translate): CarNotice | null {
  const { hasMap, located, isHeld, isPositionSet, phoneFree } = reasons;
  // Its button only closes it, which the car does by itself.
  if (!hasMap) return { kind: 'no-map', title: t('carNoMapTitle'), text: t('carNoMap'), action: t('close') };
  if (located === false) {
    const text = t(phoneFree ? 'carPlayLocationNeeded' : 'carLocationNeeded');
    return { kind: 'location', title: t('locationOff'), text, action: t('carAllowLocation') };
  }
  if (!isHeld) return null;
  const setPosition = phoneFree ? 'carPlayHeldNoPosition' : 'carHeldSetPosition';
  const text = t(isPositionSet ? 'carHeldFollow' : setPosition);
  return { kind: 'held-route', title: t('carHeldTitle'), text, action: t('carHeldAgree') };
}
