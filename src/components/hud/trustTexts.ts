import type { Language } from '../../i18n/languages';
import { formatDistance } from '../../i18n/measures';
import type { Translate } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import type { NavStatus } from '../status/navStatus';

const ALERT: Record<TrustState | 'approximate', TextKey | null> = {
  TRUSTED: null,
  UNTRUSTED: 'alertSpoof',
  REACQUIRING: 'alertReacq',
  NO_FIX: 'alertNoFix',
  approximate: 'alertApprox',
};

/** What a driver should know about a position without trusted satellites; null when there is nothing to explain. */
export function trustAlertText(
  {
    position,
    trust,
    approximate,
    adapter,
  }: Pick<NavStatus, 'position' | 'trust' | 'approximate' | 'adapter'>,
  t: Translate,
): string | null {
  const alert = position && ALERT[approximate ? 'approximate' : trust];
  if (!alert) return null;
  // Satellites that are back soon make the adapter unimportant.
  return trust === 'REACQUIRING' || adapter === 'on' ? t(alert) : `${t(alert)} ${t('alertPhoneOnly')}`;
}

/** How long ago the position was last trusted, and how far back on the way. */
export function sinceTrustedText(
  { ageMs, backM }: { ageMs: number; backM?: number },
  t: Translate,
  language: Language,
): string {
  const age = formatAge(ageMs, t);
  if (backM === undefined) return fill(t('sinceTrusted'), { age });
  return fill(t('sinceTrustedBack'), { age, d: formatDistance(backM, language) });
}

/** "75:03": minutes and seconds. */
export function formatDuration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** "4 min ago". */
export function formatAge(ms: number, t: Translate): string {
  const minutes = Math.floor(Math.max(0, ms) / 60_000);
  if (minutes < 1) return t('ageJustNow');
  if (minutes < 60) return fill(t('ageMinutes'), { m: minutes });
  return fill(t('ageHours'), { h: Math.floor(minutes / 60), m: minutes % 60 });
}
