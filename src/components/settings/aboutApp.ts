import type { Translate } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { build } from '../../platform/device';
import { updates } from '../../platform/updates';
import { installId } from '../../services/reports/deviceTags';
import { jsCommit, jsSource } from '../../services/reports/scriptSource';
import { nativeBuild } from '../../services/updates/appBuild';

/** The version with the number of the native build, where it is known. */
export function appVersion(t: Translate): string {
  const number = nativeBuild();
  const version = build.version ?? t('unavailableValue');
  return number ? `${version} (${number})` : version;
}

/** Which script runs: its sources' commit, and how it came here. */
export function appCode(t: Translate): string {
  return `${jsCommit() ?? 'dev'} · ${scriptOrigin(t)}`;
}

function scriptOrigin(t: Translate): string {
  const source = jsSource();
  if (source === 'off') return t('appCodeDev');
  if (source === 'embedded' || !updates.createdAt) return t('appCodeEmbedded');
  return fill(t('appCodeUpdate'), { date: updates.createdAt.toLocaleDateString() });
}

/** A link to a letter whose subject tells the developers what runs here. */
export function supportMail(address: string, body = ''): string {
  const subject = `Vurov ${build.version ?? ''} (${nativeBuild() ?? 'dev'}) · ${installId()}`;
  const letter = `mailto:${address}?subject=${encodeURIComponent(subject)}`;
  return body ? `${letter}&body=${encodeURIComponent(body)}` : letter;
}
