/*
 * Builds the text under a trip from the stored summary, the recording under way and the upload
 * state. For a running trip, size and distance come from the live recording and not from the
 * summary. Upload results are looked up by the trip's file name.
 */
import type { Translate } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { fmt, fmtBytes, fmtDuration } from '../../i18n/valueTexts';
import type { CurrentTrip } from '../../triplog/openTrip';
import type { TripSummary } from '../../triplog/tripIndex';
import type { TripUploadSnapshot } from '../../triplog/upload/tripUploader';

/** One line of all that is known of a trip. `running` tells how far it is while it is being recorded. */
export function tripDetails(
  trip: TripSummary,
  running: CurrentTrip | null,
  upload: Pick<TripUploadSnapshot, 'name' | 'uploaded' | 'refused'> | null,
  t: Translate,
): string {
  const { fileName, complete, durationS, adapterName, endReason } = trip;
  const { bytes, distanceM } = running ?? trip;
  const state = running ? t('recording') : complete ? fmtDuration(durationS) : t('incomplete');
  const refusal = upload?.refused[fileName];
  // Parts that do not apply come out as false, null or an empty string, and the filter drops them,
  // so no separator stands beside a gap. A running trip shows its distance even at zero.
  return [
    state,
    fmtBytes(bytes),
    (running || distanceM > 0) && fmt(distanceM / 1000, 2, 'km'),
    adapterName,
    endReason,
    upload?.name && fileName in upload.uploaded && t('tripUploaded'),
    refusal !== undefined && fill(t('tripUploadRefused'), { error: refusal }),
  ]
    .filter(Boolean)
    .join(' · ');
}
