import { stringsNow } from '../../i18n/provider';
import { showAlert } from '../../platform/dialogs';
import { backgroundLocation, location } from '../../platform/permissions';
import { openAppSettings } from '../../platform/screens';

/** Asks for the position at all times, which a drive needs that begins without the driver opening the app. */
export async function askLocationAlways(): Promise<boolean> {
  const inFront = await location.get();
  if (!inFront.granted && inFront.canAskAgain && !(await location.request()).granted) return false;
  const always = await backgroundLocation.get();
  if (always.granted) return true;
  // What was refused for good only the phone's settings can change.
  const onlySettings = !((inFront.granted || inFront.canAskAgain) && always.canAskAgain);
  if (!(await isAgreed(onlySettings))) return false;
  if (!onlySettings) return (await backgroundLocation.request()).granted;
  await openAppSettings();
  return false;
}

function isAgreed(onlySettings: boolean): Promise<boolean> {
  const { wakeLocationTitle, wakeLocationBody, wakeLocationSettingsBody, notNow, ...strings } = stringsNow();
  return new Promise(resolve => {
    const refuse = () => resolve(false);
    showAlert(
      wakeLocationTitle,
      onlySettings ? wakeLocationSettingsBody : wakeLocationBody,
      [
        { text: notNow, style: 'cancel', onPress: refuse },
        { text: strings.continue, onPress: () => resolve(true) },
      ],
      { cancelable: true, onDismiss: refuse },
    );
  });
}
