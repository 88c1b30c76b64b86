/*
 * Puts together the update page from the state of the update center, the running build and the map
 * downloads. One parent decides which cards appear: a restart for a newer script, an offer for a
 * newer native build, or a card that says the app is current. The page can show several offers at
 * once. The store opener's state lives in the parent, since the offer card starts it and the notes
 * on side-loading report its failure. Checks by hand sit at the end and feed the same state.
 */
import { useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { formatMb } from '../../i18n/measures';
import { type Translate, useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { build } from '../../platform/device';
import { openLink } from '../../platform/screens';
import { updates } from '../../platform/updates';
import { useMapPacks } from '../../services/offline-map/offlineMaps';
import { APP_STORE_URL, STORE_BUILD } from '../../services/settings/buildSettings';
import { type LatestBuild, openAltStore, ownBuild } from '../../services/updates/appBuild';
import { checkForUpdates, useUpdateCenter } from '../../services/updates/updateCenter';
import { ScreenAction } from '../../theme/buttons';
import { ScreenContent } from '../../theme/page';
import { usePalette } from '../../theme/palette';
import { ScreenCard, ScreenNote, ScreenRow, ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { appCode } from '../settings/aboutApp';
import { AndroidInstall, IpaShare } from './BuildInstall';

/** What runs here, what could run instead, and the ways there. */
export function UpdateScreen() {
  const { t } = useT();
  // Passing the function itself makes React call it on the first render alone. The value then
  // stays until the page is mounted again.
  const [own] = useState(ownBuild);
  const { found, checking, checkError } = useUpdateCenter();
  const { download } = useMapPacks();
  const altStore = useAltStore();
  // After a check that failed nobody knows.
  const isKnown = checking || checkError === null;
  // With `checkError` set to 'HTTP 500' and no check running, nothing is known and the card stays
  // away. Once a new check starts, the card returns with its spinner. A build that is no release
  // never claims to be current, as it gets the note that updates are off.
  const isCurrent = isKnown && !found.native && found.js === null && own.release;
  // This is false when no map waits, and then no note is drawn.
  const waitingMap = download?.phase === 'waiting' && `${t('downloads')}: ${t('mapUpdateWaiting')}`;
  return (
    <ScreenContent title={t('appUpdate')}>
      <ScreenSection title={t('appUpdateThisApp')}>
        <ScreenRow labelKey="appVersion" value={build.version ?? t('unavailableValue')} />
        <ScreenRow labelKey="appUpdateBuild" value={own.build ?? 'dev'} />
        <ScreenRow labelKey="appCode" value={appCode(t)} />
      </ScreenSection>
      {!own.release && <ScreenNote>{t('appUpdateOff')}</ScreenNote>}
      {found.js !== null && <Restart />}
      {found.testFlight && <AppStoreOffer />}
      {found.native && <NewBuild offered={found.native} openStore={altStore.open} />}
      {isCurrent && <UpToDate checking={checking} />}
      {waitingMap && <ScreenNote>{waitingMap}</ScreenNote>}
      {build.platform === 'ios' && !STORE_BUILD && <SideLoading {...altStore} />}
      <Checks />
    </ScreenContent>
  );
}

/** A newer script has arrived. */
function Restart() {
  const { t } = useT();
  const { jsMessage } = useUpdateCenter();
  // A reload that succeeds ends this script, so there is nothing to do afterwards; a failed one is
  // logged and the card stays for another press.
  const restart = () => {
    updates.reload().catch(error => console.warn('no restart into the update', error));
  };
  return (
    <ScreenCard>
      <T w="semibold" size={16}>
        {t('appUpdateReady')}
      </T>
      {jsMessage ? <T size={14}>{jsMessage}</T> : null}
      <ScreenNote>{t('appUpdateRestartNote')}</ScreenNote>
      <ScreenAction labelKey="appUpdateRestart" icon="refresh" onPress={restart} />
    </ScreenCard>
  );
}

function AppStoreOffer() {
  const { t } = useT();
  // Without a configured address the press does nothing.
  const open = () => {
    if (APP_STORE_URL) openLink(APP_STORE_URL).catch(error => console.warn('no app store', error));
  };
  return (
    <ScreenCard>
      <T w="semibold" size={16}>
        {t('promptAppStoreTitle')}
      </T>
      <ScreenNote>{t('appStoreNote')}</ScreenNote>
      <ScreenAction labelKey="appStoreOpen" icon="open_in_new" onPress={open} />
    </ScreenCard>
  );
}

/**
 * Android fetches and installs the build itself. Elsewhere the store app comes first and sharing
 * the file is the second way. `openStore` is the parent's, so a failed opening shows up in the
 * side-loading notes further down the page.
 */
function NewBuild({ offered, openStore }: { offered: LatestBuild; openStore(): void }) {
  const { t } = useT();
  const { text2 } = usePalette();
  return (
    <ScreenCard>
      <T w="semibold" size={16}>
        {titleOf(offered, t)}
      </T>
      <T size={13} color={text2}>
        {factsOf(offered)}
      </T>
      <Notes build={offered} />
      {build.platform === 'android' ? (
        <AndroidInstall build={offered} />
      ) : (
        <>
          <ScreenAction labelKey="appUpdateOpenAltStore" icon="open_in_new" onPress={openStore} />
          <IpaShare build={offered} />
        </>
      )}
    </ScreenCard>
  );
}

/**
 * Version 1.1.0 with build 121 gives "New version: 1.1.0 (build 121)"; without a version the build
 * number stands alone, with no brackets. The `build` here is the number from the offer and hides
 * the imported one that describes the running app.
 */
function titleOf({ version, build }: LatestBuild, t: Translate): string {
  const number = `${t('appUpdateBuild').toLowerCase()} ${build}`;
  return `${t('appUpdateNew')}: ${version ? `${version} (${number})` : number}`;
}

/**
 * A missing date becomes NaN and so an invalid Date, as does text that cannot be parsed. In both
 * cases the size stands alone instead of "Invalid Date".
 */
function factsOf({ date, size }: LatestBuild): string {
  const day = new Date(date ?? Number.NaN);
  const isKnown = !Number.isNaN(day.getTime());
  return isKnown ? `${day.toLocaleDateString()} · ${formatMb(size)}` : formatMb(size);
}

/**
 * The notes are joined into one text with a bullet and a line break between them; with no notes
 * the heading is left out too.
 */
function Notes({ build: { notes } }: { build: LatestBuild }) {
  const { t } = useT();
  if (notes.length === 0) return null;
  const lines = notes.map(note => `• ${note}`).join('\n');
  return (
    <View style={styles.notes}>
      <T w="medium" size={13}>
        {t('appUpdateWhatsNew')}
      </T>
      <T size={13} style={styles.lines}>
        {lines}
      </T>
    </View>
  );
}

/**
 * Serves two states: a spinner with neutral text while a check runs, and the good colour once it
 * has found nothing newer.
 */
function UpToDate({ checking }: { checking: boolean }) {
  const { t } = useT();
  const { ok, accent } = usePalette();
  return (
    <ScreenCard style={styles.status}>
      {checking && <ActivityIndicator color={accent} />}
      <T color={checking ? undefined : ok.c}>{t(checking ? 'appUpdateChecking' : 'appUpdateUpToDate')}</T>
    </ScreenCard>
  );
}

/** The app that installs builds from outside the app store, and whether it last failed to open. */
function useAltStore() {
  const [hasFailed, setFailed] = useState(false);
  // The promise yields whether the app opened, so a later success takes the failure note away
  // again.
  const open = () => void openAltStore().then(opened => setFailed(!opened));
  return { open, hasFailed };
}

/**
 * When a newer build is offered, its card already holds the store button and the sharing, so both
 * are left out here. Otherwise sharing appears once the store app has failed to open, and it
 * offers the latest known build even though that is not newer than the running one.
 */
function SideLoading({ open, hasFailed }: ReturnType<typeof useAltStore>) {
  const { t } = useT();
  const { bad } = usePalette();
  const { found, latest } = useUpdateCenter();
  return (
    <>
      <ScreenNote>{t('appUpdateAltStoreNote')}</ScreenNote>
      {!found.native && <ScreenAction labelKey="appUpdateOpenAltStore" secondary compact onPress={open} />}
      {hasFailed && <ScreenNote color={bad.c}>{t('appUpdateNoAltStore')}</ScreenNote>}
      {hasFailed && !found.native && latest && <IpaShare build={latest} />}
    </>
  );
}

function Checks() {
  const { t } = useT();
  const { bad } = usePalette();
  const { checking, checkError, checkErrorKind, lastCheck } = useUpdateCenter();
  // For these two kinds the raw error is replaced by a plain sentence about the connection; other
  // errors, such as 'HTTP 500', are shown as they came.
  const isUnreached = checkErrorKind === 'network' || checkErrorKind === 'timeout';
  // Before the first check `lastCheck` is null, and so the line with the time is left out. The
  // empty locale list means the device's own format.
  const time =
    lastCheck && new Date(lastCheck).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });
  return (
    <>
      {checkError && (
        <ScreenNote color={bad.c}>
          {fill(t('appUpdateFailed'), { error: isUnreached ? t('appUpdateUnreached') : checkError })}
        </ScreenNote>
      )}
      {time && <ScreenNote>{fill(t('appUpdateLastCheck'), { time })}</ScreenNote>}
      <ScreenAction
        labelKey="appUpdateCheckNow"
        secondary
        disabled={checking}
        onPress={() => void checkForUpdates('manual')}
      />
    </>
  );
}

const styles = StyleSheet.create({
  notes: { gap: 4 },
  lines: { lineHeight: 19 },
  status: { flexDirection: 'row', alignItems: 'center', gap: 12 },
});
