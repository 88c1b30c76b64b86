import type { Translate } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import type { ShareSnapshot } from '../../services/sharing/positionShareService';
import type { ToneName } from '../../theme/palette';

export interface ShareStatus {
  text: string;
  tone?: ToneName;
}

/** What the service is doing, in words; null while it is off. */
export function shareStatus(
  { state, hold, error, last }: Pick<ShareSnapshot, 'state' | 'hold' | 'error' | 'last'>,
  { nowMs, isBrowser, t }: { nowMs: number; isBrowser: boolean; t: Translate },
): ShareStatus | null {
  switch (state) {
    case 'off':
      return null;
    case 'unavailable':
      return { text: t(isBrowser ? 'navShareStatusBrowser' : 'navShareStatusUnavailable') };
    case 'setup':
      return { text: t('navShareStatusSetup'), tone: 'warn' };
    case 'ready':
      return { text: t('navShareStatusReady') };
    case 'starting':
      return { text: t('navShareStatusStarting') };
    case 'holding':
      return hold === 'uncertain'
        ? { text: t('navShareStatusUncertain'), tone: 'warn' }
        : { text: t('navShareStatusWaiting') };
    case 'sharing': {
      const radius = Math.round(last?.accuracyM ?? 0);
      const age = last ? Math.max(0, Math.round((nowMs - last.atMs) / 1000)) : 0;
      return { text: fill(t('navShareStatusSharing'), { radius, age }), tone: 'ok' };
    }
    case 'failed':
      return { text: fill(t('navShareStatusFailed'), { error: error ?? '' }), tone: 'warn' };
  }
}
