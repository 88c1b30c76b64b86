import { useEffect, useMemo } from 'react';
import { useT, type Words } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { observable } from '../../platform/observable';
import { useScreens } from '../../platform/screens';
import { useNews, useRuntime } from '../../providers/runtime';
import { installedRegion } from '../../services/offline-map/installedMaps';
import {
  downloadRegion,
  loadCatalog,
  setActiveRegion,
  useMapPacks,
} from '../../services/offline-map/offlineMaps';
import type { ShownPosition } from '../../services/position/shownPosition';
import { usePalette } from '../../theme/palette';
import { Appear } from '../overlay/Appear';
import { CardActions, CardButton, CardLine, HudCard } from '../overlay/HudKit';
import { advise, type CheckPoint, type RegionAdvice, regionCheckPoint } from './regionAdvice';

/** The offers that the driver has declined since the app started, each from one region to another. */
const declined = observable<ReadonlySet<string>>(new Set());
/** A failed load is not tried again: the car may be without a network for hours. */
let isCatalogRequested = false;

/** Outside the region in use, offers the one that holds the car. It comes and goes by itself. */
export function RegionPrompt() {
  const { t, language } = useT();
  const { push } = useScreens();
  const { installed, catalog, catalogLoading, download } = useMapPacks();
  const point = useCheckPoint();
  const declinedKeys = declined.useValue();
  const advice = useMemo(() => advise(installed, catalog, point), [installed, catalog, point]);

  const isOutside = advice !== null && advice.kind !== 'inside';
  useEffect(() => {
    if (!isOutside || catalog || catalogLoading || isCatalogRequested) return;
    isCatalogRequested = true;
    void loadCatalog();
  }, [isOutside, catalog, catalogLoading]);

  const active = installedRegion(installed, installed.active);
  if (!isOutside || !active) return null;
  const target = advice.kind === 'outside' ? null : advice.region;
  const key = `${active.region}→${target?.region ?? '?'}`;
  if (declinedKeys.has(key) || (target && download?.region === target.region)) return null;

  return (
    <Appear from="top">
      <RegionPromptCard
        title={fill(t('regionOutsideTitle'), { region: active.name[language] })}
        {...offerOf(advice, { t, language }, () => push('/downloads'))}
        onDismiss={() => declined.set(new Set([...declinedKeys, key]))}
      />
    </Appear>
  );
}

type Offer = Pick<RegionPromptCardProps, 'body' | 'action'>;

function offerOf(
  advice: Exclude<RegionAdvice, { kind: 'inside' }>,
  { t, language }: Words,
  openDownloads: () => void,
): Offer {
  if (advice.kind === 'outside')
    return { body: t('regionUnknownBody'), action: { label: t('downloads'), onPress: openDownloads } };
  const { region, name, size } = advice.region;
  const values = { region: name[language], size: megabytes(size) };
  if (advice.kind === 'switch')
    return {
      body: fill(t('regionSwitchBody'), values),
      action: { label: t('regionSwitch'), onPress: () => setActiveRegion(region) },
    };
  const fetch = () => {
    // Whatever becomes of it shows on the screen that opens.
    void downloadRegion(region);
    openDownloads();
  };
  return {
    body: fill(t('regionDownloadBody'), values).replace(' ()', ''),
    action: { label: t('download'), onPress: fetch },
  };
}

interface RegionPromptCardProps {
  title: string;
  body: string;
  action: { label: string; onPress(): void };
  onDismiss(): void;
}

export function RegionPromptCard({ title, body, action, onDismiss }: RegionPromptCardProps) {
  const { t } = useT();
  const { warn } = usePalette();
  return (
    <HudCard icon="download" tone={warn} title={title} lines={<CardLine>{body}</CardLine>}>
      <CardActions>
        <CardButton {...action} wide primary />
        <CardButton label={t('notNow')} onPress={onDismiss} wide />
      </CardActions>
    </HudCard>
  );
}

/** The same object until the car has gone on by some hundred metres, since shapes of regions are long. */
function useCheckPoint(): CheckPoint | null {
  const { subscribe, getSnapshot } = useRuntime().position;
  return useNews({ subscribe, getSnapshot: () => roughPoint(getSnapshot()) }, isSamePoint);
}

function roughPoint(position: ShownPosition | null): CheckPoint | null {
  const point = position && regionCheckPoint(position);
  if (!point) return null;
  const { lat, lon } = point.at;
  const at = { lat: Math.round(lat * 1000) / 1000, lon: Math.round(lon * 1000) / 1000 };
  return { at, marginM: Math.ceil(point.marginM / 100) * 100 };
}

const isSamePoint = (a: CheckPoint | null, b: CheckPoint | null) =>
  a?.at.lat === b?.at.lat && a?.at.lon === b?.at.lon && a?.marginM === b?.marginM;

/** Whole ones; empty when nobody told a size. */
function megabytes(bytes: number): string {
  return bytes > 0 ? `${Math.round(bytes / 1e6)}\u00a0MB` : '';
}
