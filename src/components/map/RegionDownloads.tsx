/*
 * Shows the region in use, the list of regions with their downloads, and what went wrong with the
 * catalog. The parts read one shared store through useMapPacks and keep no state of their own. A
 * press calls a function of the offline maps service, and the changed store draws the parts again.
 * What a row offers is settled in regionRows; Region only turns those flags into a press, buttons
 * and a label.
 */
import { useEffect } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { formatMb } from '../../i18n/measures';
import { useT } from '../../i18n/provider';
import { hasBrokenFile } from '../../services/offline-map/brokenFiles';
import { installedRegion } from '../../services/offline-map/installedMaps';
import {
  downloadRegion,
  getMapPacks,
  loadCatalog,
  removeRegion,
  setActiveRegion,
  useMapPacks,
} from '../../services/offline-map/offlineMaps';
import { regionNeedsUpdate } from '../../services/offline-map/releases';
import { IconButton, ScreenLink } from '../../theme/buttons';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenCard, ScreenNote, ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { DownloadProgress } from './DownloadProgress';
import {
  bytesOf,
  catalogProblem,
  downloadProblem,
  isCatalogStale,
  nameOf,
  type RegionRow,
  regionRows,
} from './regionRows';

/** The map in use, and all regions to download, switch to, update and delete. */
export function RegionDownloads() {
  const packs = useMapPacks();
  const { catalog, catalogAt, catalogLoading, download } = packs;
  const { t, language } = useT();
  const { text2 } = usePalette();
  // Runs when the screen opens and when the catalog or its time changes, not on a timer. A failed
  // load that changes neither isn't repeated from here; the retry link below does that.
  useEffect(() => {
    if (isCatalogStale({ catalog, catalogAt }, Date.now())) void loadCatalog();
  }, [catalog, catalogAt]);

  const rows = regionRows(packs, language);
  // False also when there is no download, as undefined matches no row. That is why the block below
  // checks for the download itself as well.
  const isListed = rows.some(({ region }) => region === download?.region);
  return (
    <>
      <ActiveMap />
      <ScreenSection
        title={[t('mapRegions'), catalog && `OSM ${catalog.osm_date}`].filter(Boolean).join(' · ')}
      >
        {rows.map(row => (
          <Region key={row.region} row={row} />
        ))}
        {/* Left by the last run of the app, whose list of maps a lost network may keep away. */}
        {download && !isListed && (
          <View style={styles.region}>
            <DownloadProgress download={download} />
          </View>
        )}
        {rows.length === 0 && catalogLoading && <ActivityIndicator color={text2} style={styles.waiting} />}
      </ScreenSection>
      <CatalogProblem />
    </>
  );
}

function ActiveMap() {
  const packs = useMapPacks();
  const { installed, catalog, download } = packs;
  const { t, language } = useT();
  const { text2, ok, bad } = usePalette();
  const active = installedRegion(installed, installed.active);
  // The check for undefined has to come first. It also lets the update button use active.region,
  // since that button appears only when isOld is true.
  const isOld = active !== undefined && regionNeedsUpdate(installed, catalog, active.region);
  const isDamaged = hasBrokenFile(installed);
  // Parts that don't apply become false and are filtered out before joining, so an intact, current
  // map with road data shows just its size and date. Damage takes the place of the update note.
  const details = active
    ? [
        formatMb(bytesOf(active)),
        `OSM ${active.osm_date}`,
        !active.graph && t('noRoadData'),
        isDamaged ? t('mapDamaged') : isOld && t('updateAvailable'),
      ]
    : [t('noMapYet')];
  const problem = downloadProblem(packs);
  // The update button gives way while any download runs, also one of another region. The progress
  // appears in this card only when the download is for the active region; Region leaves it out of
  // the active row, so that it isn't shown twice.
  return (
    <View style={styles.group}>
      <ScreenCard style={styles.card}>
        <View style={styles.row}>
          <View style={styles.texts}>
            <T w="semibold" size={16}>
              {active ? nameOf(active, language) : t('mapTiles')}
            </T>
            <T size={13} color={text2}>
              {details.filter(Boolean).join(' · ')}
            </T>
          </View>
          {isOld && !download ? (
            <IconButton
              filled
              icon="sync"
              label={t('update')}
              onPress={() => void downloadRegion(active.region)}
            />
          ) : (
            !isDamaged && (
              <T w="medium" size={13} color={active ? ok.c : text2}>
                {t(active ? 'readyOffline' : 'notDownloaded')}
              </T>
            )
          )}
        </View>
        {download && download.region === active?.region && <DownloadProgress download={download} />}
      </ScreenCard>
      {problem && (
        <View role="alert">
          <ScreenNote color={bad.c}>{t(problem)}</ScreenNote>
        </View>
      )}
    </View>
  );
}

function Region({ row }: { row: RegionRow }) {
  const { region, name, isInstalled, isActive, isDownloading, isDownloadable } = row;
  const { download } = useMapPacks();
  const { t } = useT();
  const { ok, text2 } = usePalette();
  const start = () => void downloadRegion(region);
  // Downloading goes before switching: an installed region that is also downloadable starts its
  // download when pressed. One that is installed, not active and not downloadable is switched to.
  // The rest, such as an active region with nothing to download, get undefined, which makes the
  // row a plain view.
  const press = isDownloadable ? start : isInstalled && !isActive ? () => switchTo(region) : undefined;
  // False for a region that isn't installed, so its second line shows the size alone.
  const state = isInstalled && t(isActive ? 'activeMap' : 'downloaded');
  const content = (
    <>
      <View style={styles.row}>
        {/* The button that screen readers and keyboards find; its presses reach the row. */}
        <View
          role="button"
          tabIndex={press ? 0 : -1}
          aria-disabled={!press}
          aria-label={`${t(isDownloadable ? 'download' : 'useMap')}: ${name}`}
          style={styles.texts}
        >
          <T w={isActive ? 'semibold' : 'regular'}>{name}</T>
          <T size={13} color={isActive ? ok.c : text2}>
            {[formatMb(row.bytes), state].filter(Boolean).join(' · ')}
          </T>
        </View>
        {isDownloadable && <IconButton icon="download" label={t('download')} onPress={start} />}
        {isInstalled && !isDownloading && (
          <IconButton danger icon="delete" label={t('delete')} onPress={() => removeRegion(region)} />
        )}
      </View>
      {download && isDownloading && !isActive && <DownloadProgress download={download} />}
    </>
  );
  // A disabled row would make its working buttons count as disabled, too.
  if (!press) return <View style={styles.region}>{content}</View>;
  // The row stays out of the keyboard order because the inner view with the button role already
  // takes the focus; otherwise each row would be two stops.
  return (
    <PressableFeedback look="row" tabIndex={-1} onPress={press} style={styles.region}>
      {content}
    </PressableFeedback>
  );
}

/** Switches to an installed region, and brings it up to date where nothing else is on its way. */
function switchTo(region: string): void {
  setActiveRegion(region);
  // Read from the store after the switch, because a state taken by a component before the press
  // couldn't contain it.
  const { installed, catalog, download } = getMapPacks();
  // When another download is running the update is not queued. The card of the active map offers
  // it once that download is over, if the region is still out of date.
  if (!download && regionNeedsUpdate(installed, catalog, region)) void downloadRegion(region);
}

function CatalogProblem() {
  const { t } = useT();
  const { bad } = usePalette();
  // The problem is a translation key, or empty when there is nothing to tell. Retry loads at once,
  // without asking whether the catalog is stale.
  const problem = catalogProblem(useMapPacks());
  if (!problem) return null;
  return (
    <View style={styles.row} role="alert">
      <View style={styles.texts}>
        <ScreenNote color={bad.c}>{t(problem)}</ScreenNote>
      </View>
      <ScreenLink label={t('retry')} onPress={() => void loadCatalog()} />
    </View>
  );
}

/**
 * The region style serves pressable rows, plain rows and the unlisted download alike, so a row
 * keeps its height when it stops being pressable.
 */
const styles = StyleSheet.create({
  group: { gap: 8 },
  card: { gap: 12 },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  texts: { flex: 1, gap: 2 },
  region: { minHeight: 60, justifyContent: 'center', gap: 10, paddingVertical: 10 },
  waiting: { paddingVertical: 20 },
});
