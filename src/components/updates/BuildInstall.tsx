/*
 * Shows the way from an offered build to its installation, drawn from the single download kept in
 * the update center. Both entry components first narrow that download to their own build, then
 * show progress while it runs, or else a possible failure above a button that brings or opens the
 * build. Presses go to the update center, and its next state redraws the buttons.
 */
import { formatMb } from '../../i18n/measures';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import type { LatestBuild } from '../../services/updates/appBuild';
import {
  cancelBuildDownload,
  getBuild,
  openBuild,
  useUpdateCenter,
} from '../../services/updates/updateCenter';
import type { BuildDownload } from '../../services/updates/updateStore';
import { ScreenAction } from '../../theme/buttons';
import { usePalette } from '../../theme/palette';
import { ProgressBar } from '../../theme/progressBar';
import { ScreenNote } from '../../theme/section';
import { T } from '../../theme/text';

interface BuildProps {
  build: LatestBuild;
}

/** Brings the build and hands it to the phone's installer. */
export function AndroidInstall({ build }: BuildProps) {
  const { t } = useT();
  const download = useDownloadOf(build);
  if (download?.phase === 'downloading') return <Progress download={download} />;
  return (
    <>
      <Failure download={download} />
      {download?.phase === 'ready' ? (
        <ScreenAction labelKey="appUpdateInstall" icon="install_mobile" onPress={open} />
      ) : (
        <ScreenAction labelKey="appUpdateDownloadInstall" icon="download" onPress={bring} />
      )}
      <ScreenNote>{t('appUpdateInstallNote')}</ScreenNote>
    </>
  );
}

/** Brings the build and hands it to another app, which installs it. */
export function IpaShare({ build }: BuildProps) {
  // Unlike on Android the button keeps its label, and just its action changes: it fetches until
  // the download is ready and opens it from then on. After a failure a press fetches again.
  const download = useDownloadOf(build);
  if (download?.phase === 'downloading') return <Progress download={download} />;
  return (
    <>
      <Failure download={download} />
      <ScreenAction
        labelKey="appUpdateShareIpa"
        icon="ios_share"
        secondary
        compact
        onPress={download?.phase === 'ready' ? open : bring}
      />
    </>
  );
}

/** The one download may be of another build. */
function useDownloadOf({ build }: LatestBuild): BuildDownload | null {
  // A download of build 120 gives null for build 121, so neither its progress nor its error
  // appears beside the wrong offer.
  const { download } = useUpdateCenter();
  return download?.build === build ? download : null;
}

/**
 * These constants stand below the components that use them, which works because they are read when
 * a component renders, after the module has loaded.
 */
const bring = () => void getBuild({ install: true });

const open = () => {
  // What went wrong is then shown as the download's failure.
  openBuild().catch(error => console.warn('the build does not open', error));
};

/**
 * The reason stands above the button, which stays usable for another try.
 */
function Failure({ download }: { download: BuildDownload | null }) {
  const { bad } = usePalette();
  return download?.phase === 'failed' ? <ScreenNote color={bad.c}>{download.error}</ScreenNote> : null;
}

function Progress({ download: { bytes, total } }: { download: BuildDownload }) {
  const { t } = useT();
  const { text2 } = usePalette();
  return (
    <>
      <T size={13} color={text2} style={{ fontVariant: ['tabular-nums'] }}>
        {fill(t('appUpdateDownloading'), { done: formatMb(bytes), total: formatMb(total) })}
      </T>
      <ProgressBar done={bytes} total={total} />
      <ScreenAction labelKey="cancel" secondary compact onPress={cancelBuildDownload} />
    </>
  );
}
