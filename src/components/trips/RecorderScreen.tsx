/*
 * Shows what the trip recorder is doing and passes the driver's presses on to it. The parts here
 * keep no state of their own: the status rows, the choice of buttons and the recording times are
 * read from the recorder's snapshot, and changes go back through calls on the recorder. A press
 * therefore shows its effect when a new snapshot arrives.
 */
import { useT } from '../../i18n/provider';
import { dash, fmt, fmtBytes, fmtDuration } from '../../i18n/valueTexts';
import { useScreens } from '../../platform/screens';
import { useRecorderSnapshot, useRuntime } from '../../providers/runtime';
import { useDeveloperTools } from '../../providers/useDeveloperTools';
import { ScreenAction } from '../../theme/buttons';
import { ScreenContent } from '../../theme/page';
import { usePalette } from '../../theme/palette';
import { ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { CycleRow } from '../../theme/settingRows';
import { TripStorageSection } from './TripStorageSection';
import { TripUploadSection } from './TripUploadSection';

/**
 * Both lists are in minutes, like the settings they feed: the chosen number is saved unconverted.
 */
const PARKED_TIMEOUTS_MIN = [1, 3, 5, 10];
const LINGER_TIMES_MIN = [5, 15, 30];

/** What is being recorded, and how recordings begin, end and are kept. */
export function RecorderScreen() {
  const { t } = useT();
  const { push } = useScreens();
  // The uploader may be absent, so the upload section needs both it and the developer tools.
  const { uploader } = useRuntime();
  const isForTesters = useDeveloperTools();
  return (
    <ScreenContent title={t('tripRecorder')}>
      <Status />
      <RecordingActions />
      <ScreenAction labelKey="trips" secondary onPress={() => push('/trips')} />
      <ScreenNote>{t('tripsHint')}</ScreenNote>
      <TripStorageSection />
      <RecordingTimes />
      {uploader && isForTesters && <TripUploadSection uploader={uploader} />}
    </ScreenContent>
  );
}

/**
 * The state is shown as the recorder's own word, untranslated. With no current trip the rows
 * remain, and the id and the start reason become dashes.
 */
function Status() {
  const { bad } = usePalette();
  const { state, current, lastError } = useRecorderSnapshot();
  // Stays empty without a current trip, so that no distance of zero is made up; 12 340 m becomes
  // 12.34.
  const km = current && current.distanceM / 1000;
  return (
    <ScreenSection>
      <ScreenRow
        labelKey="recorderState"
        value={state}
        valueColor={state === 'recording' ? bad.c : undefined}
      />
      <ScreenRow labelKey="tripId" value={current?.id ?? dash} />
      <ScreenRow labelKey="startReason" value={current?.startReason ?? dash} />
      <ScreenRow labelKey="tripDuration" value={fmtDuration(current?.durationS)} />
      <ScreenRow labelKey="fileSize" value={fmtBytes(current?.bytes)} />
      <ScreenRow labelKey="distance" value={fmt(km, 2, 'km')} />
      {lastError && <ScreenRow labelKey="lastError" value={lastError} valueColor={bad.c} />}
    </ScreenSection>
  );
}

function RecordingActions() {
  const { recorder } = useRuntime();
  const { state } = useRecorderSnapshot();
  // Every state but 'recording' offers the start, so a marker can be set from here only while a
  // trip is being recorded.
  if (state !== 'recording')
    return <ScreenAction labelKey="startManualTrip" onPress={() => recorder.manualStart()} />;
  return (
    <>
      <ScreenAction labelKey="stopTrip" onPress={() => recorder.manualStop()} />
      <ScreenAction labelKey="addMarker" secondary onPress={() => recorder.marker()} />
    </>
  );
}

function RecordingTimes() {
  const { t } = useT();
  const { recorder } = useRuntime();
  // Each row below sends its own field alone, so changing one time does not write back an old
  // value of the other.
  const { parkedTimeoutMin, lingerMin } = useRecorderSnapshot().settings;
  const format = (minutes: number) => `${minutes} ${t('minutesShort')}`;
  return (
    <ScreenSection title={t('recordingSettings')} plain>
      <CycleRow
        labelKey="parkedTimeout"
        value={parkedTimeoutMin}
        options={PARKED_TIMEOUTS_MIN}
        format={format}
        onChange={next => recorder.updateSettings({ parkedTimeoutMin: next })}
      />
      <CycleRow
        labelKey="lingerTime"
        value={lingerMin}
        options={LINGER_TIMES_MIN}
        format={format}
        onChange={next => recorder.updateSettings({ lingerMin: next })}
      />
      <ScreenNote>{t('recordingTimesNote')}</ScreenNote>
    </ScreenSection>
  );
}
