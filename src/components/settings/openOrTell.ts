import { showAlert } from '../../platform/dialogs';
import { openLink } from '../../platform/screens';

/** Opens the link, or tells the driver where it leads when no app here takes it. */
export function openOrTell(url: string, title: string, address = url): void {
  openLink(url).catch(() => showAlert(title, address));
}
