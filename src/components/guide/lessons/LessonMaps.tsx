/*
 * Lets the user practise downloading, switching and deleting map regions without changing the real
 * ones. The installed packs are read to build the list of regions and to choose the first
 * selection; from then on the lesson works on its own state, which holds the selected id, the
 * downloaded ids and at most one running download. A timer moves that download forward step by
 * step, and at the end its id joins the downloaded ones. The rows and the progress panel hold no
 * state and report back through callbacks.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { formatMb } from '../../../i18n/measures';
import { useT } from '../../../i18n/provider';
import { fill } from '../../../i18n/strings';
import { useMapPacks } from '../../../services/offline-map/offlineMaps';
import { IconButton } from '../../../theme/buttons';
import { usePalette } from '../../../theme/palette';
import { PressableFeedback } from '../../../theme/pressable';
import { ScreenCard, ScreenSection, SectionLabel } from '../../../theme/section';
import { T } from '../../../theme/text';
import { DownloadPanel } from '../../map/DownloadProgress';
import { CardActions, CardLine, HudCard, hud, useAccentTone } from '../../overlay/HudKit';
import { ExplainCard, LessonIntro } from '../kit/LessonKit';
import { type LessonRegion, lessonRegions } from './lessonRegions';

/**
 * With 250 ms to a step, a download that is not paused takes 14 × 250 = 3500 ms, whatever the size
 * of the region.
 */
const LESSON_DOWNLOAD_STEPS = 14;
const LESSON_DOWNLOAD_STEP_MS = 250;

/** One region at a time, and only for show. */
interface LessonDownload {
  id: string;
  /**
   * Runs from 0 to 13. On reaching 14 the download is removed instead of being stored with that
   * number.
   */
  step: number;
  /**
   * A paused download keeps its step, so it resumes from where it stopped.
   */
  paused: boolean;
}

/** How regions are downloaded and switched. The driver's own maps stay as they are. */
export function LessonMaps() {
  const { t, language } = useT();
  const packs = useMapPacks();
  // Built anew at each render from the packs and the language. The state therefore holds ids and
  // not region objects, and a change of language reaches the names at once.
  const regions = lessonRegions(packs, { t, language });
  // Runs on the first render only, so later changes to the real packs do not move the selection.
  // If the active map is not among the regions, the second one is taken, which means that the list
  // must then have at least two entries.
  const [selected, setSelected] = useState<string | undefined>(() => {
    const active = regions.find(({ id }) => id === packs.installed.active);
    return (active ?? regions[1]).id;
  });
  // The selected region counts as downloaded from the start, since a map can be in use only when
  // it is there.
  const [downloaded, setDownloaded] = useState<readonly string[]>(selected ? [selected] : []);
  const [download, setDownload] = useState<LessonDownload | null>(null);

  // Each step stores a new object, which runs the effect again and sets the next timer. A pause or
  // a cancel also changes the download, so the cleanup stops the pending step; after a resume the
  // wait begins again at 250 ms.
  useEffect(() => {
    if (!download || download.paused) return;
    const timer = setTimeout(() => {
      const step = download.step + 1;
      // Step 13 is still stored, while step 14 falls through to the two lines that finish the
      // download.
      if (step < LESSON_DOWNLOAD_STEPS) return setDownload({ ...download, step });
      // Uses the updater form because the effect does not depend on the downloaded ids. Another
      // region may be deleted while the timer waits, and a list captured earlier would bring it
      // back.
      setDownloaded(ids => [...ids, download.id]);
      setDownload(null);
    }, LESSON_DOWNLOAD_STEP_MS);
    return () => clearTimeout(timer);
  }, [download]);

  // Deleting the selected region passes the selection to the first one left: with a and b
  // downloaded and a selected, b takes over. When none is left the selection becomes undefined,
  // and CurrentMap then says that there is no map. Deleting any other region leaves the selection
  // alone.
  const remove = (id: string) => {
    const left = downloaded.filter(other => other !== id);
    setDownloaded(left);
    if (id === selected) setSelected(left[0]);
  };
  const current = regions.find(({ id }) => id === selected);
  return (
    <>
      <LessonIntro>{t('mapsIntro')}</LessonIntro>
      <CurrentMap region={current} />
      <ScreenSection title={t('mapRegions')}>
        {regions.map(region => (
          <RegionRow
            key={region.id}
            region={region}
            isSelected={region.id === selected}
            isDownloaded={downloaded.includes(region.id)}
            download={download?.id === region.id ? download : null}
            onSelect={() => setSelected(region.id)}
            onDownload={download ? undefined : () => setDownload({ id: region.id, step: 0, paused: false })}
            onChange={setDownload}
            onDelete={() => remove(region.id)}
          />
        ))}
      </ScreenSection>
      <LeavingPicture region={current?.name ?? t('mapsKyiv')} />
      <ExplainCard
        rows={[
          { label: t('mapsTipLabel'), text: t('mapsTip') },
          { label: t('mapsRoutesLabel'), text: t('mapsRoutes') },
        ]}
      />
    </>
  );
}

/**
 * Leaves out false, undefined and empty parts, so no separator is left dangling. With nothing to
 * join the result is an empty string, which is why callers give their fallback with || and not
 * with ??.
 */
const joined = (parts: (string | false | undefined)[]) => parts.filter(Boolean).join(' · ');
/**
 * A size that is missing or 0 gives undefined, so joined drops it and no zero is shown.
 */
const sizeText = ({ size }: LessonRegion) => (size ? formatMb(size) : undefined);

function CurrentMap({ region }: { region: LessonRegion | undefined }) {
  const { t } = useT();
  const { text2, ok } = usePalette();
  // Size and date are each optional. If a region has neither, the line falls back to saying that
  // it is ready offline.
  const detail = region
    ? joined([sizeText(region), region.osmDate && `OSM ${region.osmDate}`]) || t('readyOffline')
    : t('noMapYet');
  return (
    <ScreenCard style={styles.current}>
      <View style={styles.texts}>
        <T w="semibold" size={16}>
          {region?.name ?? t('mapTiles')}
        </T>
        <T size={13} color={text2}>
          {detail}
        </T>
      </View>
      <T w="medium" size={13} color={region ? ok.c : text2}>
        {t(region ? 'readyOffline' : 'notDownloaded')}
      </T>
    </ScreenCard>
  );
}

interface RegionRowProps {
  region: LessonRegion;
  isSelected: boolean;
  isDownloaded: boolean;
  /** The download of this region. */
  download: LessonDownload | null;
  onSelect(): void;
  /** Absent while a download runs, of whatever region. */
  onDownload?(): void;
  /**
   * Takes the download in its new state, or null to cancel it.
   */
  onChange(download: LessonDownload | null): void;
  onDelete(): void;
}

function RegionRow({ region, isSelected, isDownloaded, download, ...actions }: RegionRowProps) {
  const { t } = useT();
  const { ok, text2 } = usePalette();
  const { onSelect, onDownload, onChange, onDelete } = actions;
  // False for a region that is not downloaded, so its line shows just the size, or the words for
  // not downloaded if the size is unknown too.
  const state = isDownloaded && t(isSelected ? 'activeMap' : 'downloaded');
  // A region that is already in use has nothing to switch to, and one that is not downloaded
  // cannot be used. In both cases the row is disabled for touch and for screen readers alike.
  const canSelect = isDownloaded && !isSelected;
  return (
    <View style={styles.region}>
      <View style={styles.regionLine}>
        <PressableFeedback
          role="button"
          aria-label={`${t('useMap')}: ${region.name}`}
          aria-disabled={!canSelect}
          disabled={!canSelect}
          onPress={onSelect}
          style={styles.texts}
        >
          <T w={isSelected ? 'semibold' : 'regular'}>{region.name}</T>
          <T size={13} color={isSelected ? ok.c : text2}>
            {joined([sizeText(region), state]) || t('notDownloaded')}
          </T>
        </PressableFeedback>
        {onDownload && !isDownloaded ? (
          <IconButton icon="download" label={t('download')} onPress={onDownload} />
        ) : null}
        {isDownloaded ? <IconButton icon="delete" label={t('delete')} danger onPress={onDelete} /> : null}
      </View>
      {download ? <Progress size={region.size} download={download} onChange={onChange} /> : null}
    </View>
  );
}

interface ProgressProps {
  /**
   * Without it the progress is given in percent.
   */
  size?: number;
  download: LessonDownload;
  onChange(download: LessonDownload | null): void;
}

function Progress({ size, download, onChange }: ProgressProps) {
  const { t } = useT();
  const { step, paused } = download;
  const share = step / LESSON_DOWNLOAD_STEPS;
  // At step 7 of 14 the share is 0.5, which shows as half the size out of the whole size. For a
  // region of unknown size, step 5 gives 35.7 and is shown as 36 %.
  const amount = size ? `${formatMb(size * share)} / ${formatMb(size)}` : `${Math.round(100 * share)} %`;
  // Returns a handler and does not act at once. The copy keeps the id and the step, and being a
  // new object it makes the timer effect in LessonMaps run again.
  const pause = (on: boolean) => () => onChange({ ...download, paused: on });
  return (
    <DownloadPanel
      text={paused ? `${t('paused')} · ${amount}` : `${t('downloading')} ${amount}`}
      done={step}
      total={LESSON_DOWNLOAD_STEPS}
      onPause={paused ? undefined : pause(true)}
      onResume={paused ? pause(false) : undefined}
      onCancel={() => onChange(null)}
    />
  );
}

/** What the map offers outside the region: only to look at. */
function LeavingPicture({ region }: { region: string }) {
  // Takes a name and not a region, because LessonMaps passes a translated name in its place when
  // no map is selected.
  const { t } = useT();
  const { accent, onAccent, surface, text } = usePalette();
  return (
    <View style={styles.leaving}>
      <SectionLabel>{t('mapsLeaving')}</SectionLabel>
      <HudCard
        icon="map"
        tone={useAccentTone()}
        title={fill(t('regionOutsideTitle'), { region })}
        lines={<CardLine>{t('mapsLeavingBody')}</CardLine>}
      >
        <CardActions>
          <View style={[hud.button, hud.wide, { backgroundColor: accent }]}>
            <T w="semibold" size={14} color={onAccent} fit>
              {t('regionSwitch')}
            </T>
          </View>
          <View style={[hud.button, hud.wide, { backgroundColor: surface }]}>
            <T w="semibold" size={14} color={text} fit>
              {t('notNow')}
            </T>
          </View>
        </CardActions>
      </HudCard>
    </View>
  );
}

/**
 * The flexible text column is shared by the current map and the rows; it takes the free width and
 * pushes the state text or the buttons to the far edge.
 */
const styles = StyleSheet.create({
  current: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  texts: { flex: 1, gap: 2 },
  region: { gap: 10, minHeight: 60, justifyContent: 'center', paddingVertical: 10 },
  regionLine: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  leaving: { gap: 8 },
});
