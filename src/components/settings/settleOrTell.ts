import { appStrings } from '../../i18n/provider';
import { showAlert } from '../../platform/dialogs';
import { PlatformError } from '../../platform/errors';

/** A slider changes its setting many times. */
let isTelling = false;

/** Changes a setting. On a full phone the change holds until the app ends, which the driver should know. */
export async function settleOrTell(change: () => void | Promise<void>): Promise<void> {
  try {
    await change();
  } catch (error) {
    if (!(error instanceof PlatformError) || error.kind !== 'space') throw error;
    if (isTelling) return;
    isTelling = true;
    const { t } = appStrings();
    const end = () => {
      isTelling = false;
    };
    const options = { cancelable: true, onDismiss: end };
    showAlert(t('settingNotKept'), t('settingNoSpace'), [{ text: 'OK', onPress: end }], options);
  }
}
