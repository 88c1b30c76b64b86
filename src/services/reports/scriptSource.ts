import { build } from '../../platform/device';
import { updates } from '../../platform/updates';

/** Where the running script came from: the app's package or an update; "off" where there are no updates. */
export function jsSource(): 'off' | 'embedded' | 'update' {
  if (!updates.enabled) return 'off';
  return updates.embeddedLaunch ? 'embedded' : 'update';
}

/** Tells the head of a trip file which build runs, with the update's own name. */
export function jsSourceInfo(): { ver_update: string; ver_runtime: string } {
  const source = jsSource();
  const script = source === 'update' ? (updates.updateId ?? 'unknown') : source;
  return {
    ver_update: updates.emergencyLaunch ? `${script} emergency` : script,
    ver_runtime: updates.runtimeVersion ?? '',
  };
}

/** The commit of the sources, seven hex digits; null when they came without their history. */
export function jsCommit(): string | null {
  return build.commit === 'unknown' ? null : build.commit.slice(0, 7);
}
