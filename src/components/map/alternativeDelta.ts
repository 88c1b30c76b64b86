import type { Translate } from '../../i18n/provider';

/** How much longer another way takes, or shorter, in whole minutes. */
export function formatAlternativeDelta(deltaS: number, t: Translate): string {
  const minutes = Math.round(Math.abs(deltaS) / 60);
  if (minutes === 0) return t('alternativeSame');
  return t(deltaS > 0 ? 'alternativeSlower' : 'alternativeFaster').replace('{n}', `${minutes}`);
}
