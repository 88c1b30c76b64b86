/*
 * Lists the trip files with ways to share and delete one or all of them. Each part selects just
 * the piece of the recorder's snapshot it needs, so the steady news of a running recording does
 * not redraw the whole list. Sharing everything packs an archive first and checks afterwards
 * whether the screen is still open; deleting goes through one common question.
 */
import { memo, useEffect, useRef, useState } from 'react';
import { StyleSheet } from 'react-native';
import { type Translate, useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { fmtBytes, fmtDate } from '../../i18n/valueTexts';
import { showAlert } from '../../platform/dialogs';
import { reasonOf } from '../../platform/errors';
import { useClosed } from '../../platform/screens';
import { shareFile } from '../../platform/share';
import { useRecorderValue, useRuntime, useUploadSnapshot } from '../../providers/runtime';
import { ActionRow, ScreenAction } from '../../theme/buttons';
import { ScreenContent } from '../../theme/page';
import { usePalette } from '../../theme/palette';
import { ScreenCard, ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import type { TripSummary } from '../../triplog/tripIndex';
import type { TripRecorder } from '../../triplog/tripRecorder';
import { tripDetails } from './tripDetails';

/** All trip files, to share and to delete. */
export function TripsScreen() {
  const { t } = useT();
  const { recorder } = useRuntime();
  // A recording brings a new snapshot every second, in which only its own card changes.
  const trips = useRecorderValue(snapshot => snapshot.trips);
  // Runs after the first drawing, so the list starts from the trips the snapshot already holds.
  useEffect(() => recorder.refresh(), [recorder]);
  return (
    <ScreenContent
      rows={{
        items: trips,
        keyOf: trip => trip.fileName,
        draw: trip => <TripCard trip={trip} />,
        end: <ScreenNote>{t('tripsHint')}</ScreenNote>,
      }}
    >
      <AllTrips trips={trips} />
      {trips.length === 0 && <ScreenNote>{t('noTrips')}</ScreenNote>}
    </ScreenContent>
  );
}

function AllTrips({ trips }: { trips: readonly TripSummary[] }) {
  const { t } = useT();
  const { recorder } = useRuntime();
  const freeBytes = useRecorderValue(snapshot => snapshot.freeBytes);
  // Undefined when nothing is recorded, and then any trip is enough for the share button. If the
  // only trip is the running one, the button is not shown.
  const runningId = useRecorderValue(({ current }) => current?.id);
  const upload = useUploadSnapshot();
  const { isPacking, shareAll } = useShareAll(recorder);
  // Also guards the `upload!` below: a name can be there only if the snapshot is.
  const isConnected = Boolean(upload?.name);
  return (
    <>
      <ScreenSection plain>
        <ScreenRow labelKey="freeSpace" value={fmtBytes(freeBytes)} />
        <ScreenRow labelKey="tripsOnPhone" value={trips.length} />
        {isConnected && <ScreenRow labelKey="tripsSentAway" value={upload!.sentCount} />}
        {trips.some(({ id }) => id !== runningId) && (
          <ScreenAction
            labelKey={isPacking ? 'archiving' : 'shareAll'}
            secondary
            disabled={isPacking}
            onPress={() => void shareAll()}
          />
        )}
        {trips.length > 0 && (
          <ScreenAction
            labelKey="deleteAll"
            secondary
            onPress={() => askToDelete(t, () => recorder.deleteAll())}
          />
        )}
      </ScreenSection>
      {isConnected && <ScreenNote>{t('tripUploadDeleted')}</ScreenNote>}
    </>
  );
}

function useShareAll(recorder: TripRecorder) {
  const { t } = useT();
  const [isPacking, setPacking] = useState(false);
  // A ref, because shareAll reads it after a long wait, when state from its own render would be
  // out of date.
  const isLeft = useRef(false);
  useClosed(() => {
    isLeft.current = true;
  });
  const shareAll = async () => {
    setPacking(true);
    try {
      // May yield nothing to share; then no share sheet opens and the button is simply released.
      const archive = await recorder.archiveAll();
      // Packing takes a while: the driver may be back on the map, where nothing may get in the way.
      if (archive && !isLeft.current)
        await shareFile(archive, { mimeType: 'application/zip', uti: 'public.zip-archive' });
    } catch (error) {
      // A failure after leaving stays silent for the same reason as the share sheet: no dialog may
      // cover the map.
      if (!isLeft.current) tellFailure('shareAll', error, t);
    }
    // Stands after the catch, so that packing ends on success and on failure alike.
    setPacking(false);
  };
  return { isPacking, shareAll };
}

/**
 * Memo keeps a card from being redrawn with the list while its trip object is the same.
 */
const TripCard = memo(function TripCard({ trip }: { trip: TripSummary }) {
  const { t } = useT();
  const { bad, text2 } = usePalette();
  const { recorder } = useRuntime();
  const { id, fileName, startUtcMs } = trip;
  // Selects null for every card but the running one. With trip 7 running, card 6 gets null from
  // each snapshot and stays as drawn, while card 7 follows the new figures. It also disables
  // sharing and deleting on the running card.
  const running = useRecorderValue(({ current }) => (current?.id === id ? current : null));
  const upload = useUploadSnapshot();
  const isRunning = running !== null;
  const title = `${fmtDate(startUtcMs)} · ${id}`;

  // Failures are caught here, since the button drops the promise. Unlike the packing above, this
  // shares the file itself.
  const share = () =>
    shareFile(recorder.tripUri(trip), {
      mimeType: 'application/octet-stream',
      uti: 'public.data',
      title: fileName,
    }).catch(error => tellFailure('share', error, t));
  return (
    <ScreenCard>
      <T w="medium">{title}</T>
      <T size={13} color={isRunning ? bad.c : text2} style={styles.details}>
        {tripDetails(trip, running, upload, t)}
      </T>
      <ActionRow>
        <ScreenAction labelKey="share" secondary disabled={isRunning} onPress={() => void share()} />
        <ScreenAction
          labelKey="delete"
          secondary
          disabled={isRunning}
          onPress={() => askToDelete(t, () => recorder.deleteTrip(id))}
        />
      </ActionRow>
    </ScreenCard>
  );
});

/**
 * The removal hangs on the yes button alone; the no button carries no action.
 */
function askToDelete(t: Translate, remove: () => void): void {
  showAlert(t('delete'), undefined, [
    { text: t('no'), style: 'cancel' },
    { text: t('yes'), style: 'destructive', onPress: remove },
  ]);
}

/**
 * The title is the key of the action that failed, so the driver sees which press the reason
 * belongs to.
 */
function tellFailure(title: TextKey, error: unknown, t: Translate): void {
  showAlert(t(title), reasonOf(error));
}

const styles = StyleSheet.create({
  details: { lineHeight: 19, fontVariant: ['tabular-nums'] },
});
