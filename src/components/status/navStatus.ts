import type { Translate } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import type { IconName } from '../../platform/symbolIcon';
import type { AdapterStatus } from '../../services/navigation/adapterStatus';
import { isApproximate } from '../../services/position/possibleSpeed';
import type { ShownPosition } from '../../services/position/shownPosition';
import type { Palette, Tone, ToneName } from '../../theme/palette';
import { isCarReached, type LinkSnapshot } from '../../vehicle/link/linkSnapshot';

/** How far the position can be trusted, and what of the car speaks, as every screen shows it. */
export interface NavStatus {
  position: ShownPosition | null;
  trust: TrustState;
  /** Found without satellites, by Wi-Fi and cells. */
  approximate: boolean;
  color: Tone;
  icon: IconName;
  label: string;
  sentence: string;
  /** Where the position comes from. */
  source: string;
  adapter: AdapterStatus;
  adapterColor: string;
  adapterTint: string;
  protocolSearch: boolean;
  adapterLabel: string;
}

interface Look {
  tone: ToneName;
  icon: IconName;
  label: TextKey;
  sentence: TextKey;
}

const LOOKS: Record<TrustState | 'approximate', Look> = {
  TRUSTED: { tone: 'ok', icon: 'satellite_alt', label: 'gpsOk', sentence: 'sOk' },
  UNTRUSTED: { tone: 'bad', icon: 'gpp_maybe', label: 'untrusted', sentence: 'sUntrusted' },
  REACQUIRING: { tone: 'warn', icon: 'sync', label: 'reacquiring', sentence: 'sReacq' },
  NO_FIX: { tone: 'idle', icon: 'gps_off', label: 'noFix', sentence: 'sNoFix' },
  approximate: { tone: 'warn', icon: 'location_searching', label: 'approxFix', sentence: 'sApprox' },
};

const ADAPTER_LABEL: Record<AdapterStatus, TextKey> = {
  on: 'obdConnected',
  searching: 'obdSearching',
  off: 'obdNotConnected',
};

export function navStatusFrom(
  position: ShownPosition | null,
  adapter: AdapterStatus,
  protocolSearch: boolean,
  palette: Palette,
  t: Translate,
  trust: TrustState = position?.trust ?? 'NO_FIX',
): NavStatus {
  const approximate = trust === 'NO_FIX' && position !== null && isApproximate(position);
  const { tone, icon, label, sentence } = LOOKS[approximate ? 'approximate' : trust];
  const adapterTone = { on: palette.ok, searching: palette.warn, off: null }[adapter];
  return {
    position,
    trust,
    approximate,
    icon,
    adapter,
    protocolSearch,
    color: palette[tone],
    label: t(label),
    sentence: t(sentence),
    source: t(sourceKey(position, trust, adapter)),
    adapterColor: adapterTone?.c ?? palette.text2,
    adapterTint: adapterTone?.a ?? palette.surface,
    adapterLabel: t(protocolSearch ? 'obdFindingProtocol' : ADAPTER_LABEL[adapter]),
  };
}

/** What may trouble a drive besides the satellites. */
export interface Troubles {
  /** The app may not know where the phone is. */
  isLocationOff: boolean;
  /** The position is too poor for the route, or the car has left it. */
  isUnsure: boolean;
}

/** The status of somebody on the way: no position is trusted more than the route trusts it. */
export function driveStatus(
  nav: NavStatus,
  { isLocationOff, isUnsure }: Troubles,
  palette: Palette,
  t: Translate,
): NavStatus {
  if (isLocationOff) return { ...nav, color: palette.bad, icon: 'location_off', sentence: t('locationOff') };
  if (!isUnsure || nav.trust !== 'TRUSTED') return nav;
  return { ...nav, color: palette.warn, icon: 'location_searching', sentence: t('sUnsure') };
}

function sourceKey(position: ShownPosition | null, trust: TrustState, adapter: AdapterStatus): TextKey {
  if (position?.source === 'manual') return 'srcManual';
  if (trust === 'TRUSTED') return 'srcGnss';
  if (trust === 'REACQUIRING') return 'srcVerify';
  // An adapter alone is no use: the car may tell it no speed.
  return adapter === 'on' && !position?.waitingForCar ? 'srcDR' : 'srcPhone';
}

/** The connection to the car as one dot. */
export type LinkBadge = 'ok' | 'busy' | 'bad';

export function linkBadgeOf(link: LinkSnapshot): LinkBadge {
  if (link.protocolSearch) return 'busy';
  if (link.link === 'idle' || link.link === 'error') return 'bad';
  // On the road a car that falls silent is waited for, and its engine is unknown meanwhile.
  return isCarReached(link) && link.engine !== 'unknown' ? 'ok' : 'busy';
}
