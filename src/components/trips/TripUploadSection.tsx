/*
 * Connects a tester's phone to the upload by a code, then shows how the sending goes. The name in
 * the upload snapshot decides between the two views: without one the code is asked for, with one
 * the state and its controls appear. During the connection the uploader calls back with the name
 * belonging to the code, and the driver's answer to a dialog goes back to it as a promise.
 */
import { useRef, useState } from 'react';
import { type Translate, useT } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import { showAlert } from '../../platform/dialogs';
import { useClosed } from '../../platform/screens';
import { useRecorderSnapshot, useUploadSnapshot } from '../../providers/runtime';
import { ScreenAction } from '../../theme/buttons';
import { usePalette } from '../../theme/palette';
import { ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { SwitchRow } from '../../theme/settingRows';
import { T } from '../../theme/text';
import { TextField } from '../../theme/textField';
import {
  type ConnectResult,
  pendingLogs,
  type TripUploader,
  type TripUploadSnapshot,
  type UploadStatus,
} from '../../triplog/upload/tripUploader';

/**
 * Only a placeholder: the code itself starts empty.
 */
const EXAMPLE_CODE = 'dufer-mokav-tinez';

/** Lets testers send their trip files to the developers. */
export function TripUploadSection({ uploader }: { uploader: TripUploader }) {
  const { t } = useT();
  const { text2 } = usePalette();
  const upload = useUploadSnapshot();
  return (
    <ScreenSection title={t('tripUpload')} plain>
      <T size={14} color={text2}>
        {t('tripUploadAbout')}
      </T>
      {upload?.name ? (
        <UploadState uploader={uploader} upload={upload} name={upload.name} />
      ) : (
        <CodeEntry uploader={uploader} />
      )}
    </ScreenSection>
  );
}

/**
 * A result without an entry here shows no error.
 */
const CONNECT_ERRORS: Partial<Record<ConnectResult, TextKey>> = {
  malformed: 'tripUploadMalformed',
  rejected: 'tripUploadRejected',
  failed: 'tripUploadServerError',
  offline: 'tripUploadOffline',
};

function CodeEntry({ uploader }: { uploader: TripUploader }) {
  const { t } = useT();
  const { bad } = usePalette();
  const [code, setCode] = useState('');
  const [isChecking, setChecking] = useState(false);
  const [error, setError] = useState<TextKey | null>(null);
  // A ref and not state: the callback given to connect runs long after the render that made it,
  // and would see an old state value.
  const isLeft = useRef(false);
  useClosed(() => {
    isLeft.current = true;
  });

  const connect = async () => {
    // The keyboard's done key comes here too, past the disabled button, so a second attempt must
    // be stopped here.
    if (isChecking) return;
    setChecking(true);
    setError(null);
    // Once the screen is left, the callback answers false without opening a dialog. A thrown
    // failure is turned into 'failed', so the lines after the wait still run and the button is
    // released.
    const result = await uploader
      // The driver may be back on the road by the time the server answers.
      .connect(code, name => !isLeft.current && confirmName(name, t))
      .catch((failure): ConnectResult => {
        console.warn('the upload is not connected', failure);
        return 'failed';
      });
    setChecking(false);
    setError(CONNECT_ERRORS[result] ?? null);
  };
  return (
    <>
      <TextField
        placeholder={EXAMPLE_CODE}
        aria-label={t('tripUploadCode')}
        value={code}
        onChangeText={text => {
          setCode(text);
          // An error speaks of the code that was tried, so it goes as soon as the text changes.
          setError(null);
        }}
        onSubmitEditing={() => void connect()}
        returnKeyType="done"
        autoCapitalize="none"
        autoCorrect={false}
        autoComplete="off"
        spellCheck={false}
      />
      {error && <ScreenNote color={bad.c}>{t(error)}</ScreenNote>}
      <ScreenAction
        labelKey={isChecking ? 'tripUploadChecking' : 'tripUploadConnect'}
        disabled={isChecking || code.trim() === ''}
        onPress={() => void connect()}
      />
    </>
  );
}

/** Whether the driver wants to send files under this name. */
function confirmName(name: string, t: Translate): Promise<boolean> {
  // Each way out of the dialog must settle the promise, dismissal included; otherwise connect
  // would wait for ever and the button would stay on checking.
  return new Promise(resolve =>
    showAlert(
      fill(t('tripUploadConfirmTitle'), { name }),
      t('tripUploadConfirmBody'),
      [
        { text: t('cancel'), style: 'cancel', onPress: () => resolve(false) },
        { text: t('tripUploadConfirmYes'), onPress: () => resolve(true) },
      ],
      { cancelable: true, onDismiss: () => resolve(false) },
    ),
  );
}

/**
 * Being a full Record, it makes the type check fail when a new status has no text. Two of the
 * statuses share the idle text.
 */
const STATUS_TEXTS: Record<UploadStatus, TextKey> = {
  off: 'tripUploadIdle',
  idle: 'tripUploadIdle',
  uploading: 'tripUploadSending',
  waitingWifi: 'tripUploadWaitingWifi',
  offline: 'tripUploadNoNetwork',
  codeRejected: 'tripUploadCodeRevoked',
  error: 'tripUploadFailed',
};

function UploadState({
  uploader,
  upload,
  name,
}: {
  uploader: TripUploader;
  upload: TripUploadSnapshot;
  name: string;
}) {
  const { t } = useT();
  const { bad } = usePalette();
  const { status, current, sentCount, wifiOnly, lastError } = upload;
  // Counted anew at each render from the recorder's trips and the upload's own snapshot, so it
  // follows both.
  const waiting = pendingLogs(useRecorderSnapshot(), upload).length;
  // Both values are handed over whatever the status, and a text uses those it has places for. A
  // missing error reads as a question mark.
  const state = fill(t(STATUS_TEXTS[status]), { name: current ?? '', error: lastError ?? '?' });
  const note = `${state} ${t('tripUploadDeleted')}`;
  // Only these two are coloured as bad; waiting for Wi-Fi or a network keeps the usual colour.
  const needsHelp = status === 'codeRejected' || status === 'error';
  return (
    <>
      <ScreenRow labelKey="tripUploadAs" value={name} />
      <ScreenRow labelKey="tripUploadSent" value={sentCount} />
      <ScreenRow labelKey="tripUploadWaiting" value={waiting} />
      <ScreenNote color={needsHelp ? bad.c : undefined}>{note}</ScreenNote>
      <SwitchRow
        label={t('tripUploadWifiOnly')}
        value={wifiOnly}
        onValueChange={on => uploader.setWifiOnly(on)}
      />
      <ScreenAction
        labelKey="tripUploadNow"
        secondary
        disabled={status === 'uploading'}
        // Its failure is in the status.
        onPress={() => void uploader.run().catch(() => {})}
      />
      <ScreenAction labelKey="tripUploadOff" secondary onPress={() => void uploader.disconnect()} />
    </>
  );
}
