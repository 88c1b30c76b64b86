import { useT } from '../../i18n/provider';
import { ScreenContent } from '../../theme/page';
import { RegionDownloads } from './RegionDownloads';

export function DownloadsScreen() {
  const { t } = useT();
  return (
    <ScreenContent title={t('downloads')}>
      <RegionDownloads />
    </ScreenContent>
  );
}
