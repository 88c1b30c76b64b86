import type { Language } from '../../i18n/languages';
import { build } from '../../platform/device';

/** A text of the build's configuration; null when it is absent or empty. */
export function extraString(key: string): string | null {
  const value = build.extra(key);
  return typeof value === 'string' && value !== '' ? value : null;
}

/** Distributed through an app store, which then also brings the updates. */
export const STORE_BUILD = extraString('distribution') === 'store';
export const APP_STORE_URL = extraString('appStoreUrl');
export const SUPPORT_EMAIL = extraString('supportEmail');
export const PRIVACY_POLICY_URL = extraString('privacyPolicyUrl');

// Origins have no "/" at the end: paths are put behind them.

/** The server of maps and app builds. */
export const UPDATES_ORIGIN = extraString('updatesOrigin');
/** Where testers' trip logs go. */
export const TRIP_UPLOAD_ORIGIN = extraString('tripUploadUrl');
export const ALTSTORE_SOURCE_URL = altStoreSource(UPDATES_ORIGIN, STORE_BUILD);

/** Lets AltStore install the app and its updates from our own server. */
export function altStoreSource(origin: string | null, isStoreBuild: boolean): string | null {
  return isStoreBuild || !origin ? null : `${origin}/altstore.json`;
}

/** Whether a server is this very device, as in development. */
export function isThisDevice(origin: string): boolean {
  return /^https?:\/\/(localhost|127\.0\.0\.1|\[::1\])(:|\/|$)/.test(origin);
}

const POLICY_SUFFIX: Record<Language, string> = { en: '', uk: '.uk' };

/** The privacy policy in the user's language, where its server has it. */
export function privacyPolicyUrl(language: Language, url = PRIVACY_POLICY_URL): string | null {
  return url?.replace(/\/(PRIVACY(?=\.md$)|privacy(?=\.html$))/, `/$1${POLICY_SUFFIX[language]}`) ?? null;
}
