import { device } from '../../platform/device';
import { json, storedValue } from '../../platform/observable';
import type { Tags } from '../../platform/reports';
import { jsCommit, jsSource } from './scriptSource';

const storedId = storedValue(
  'telemetry.installId',
  json<string | null>(null, id => typeof id === 'string' && id !== ''),
);

/** Tells one installation from another, and nothing of its owner: eight hex digits. */
export function installId(random: () => number = Math.random): string {
  const known = storedId.get();
  if (known) return known;
  const id = random().toString(16).slice(2, 10).padEnd(8, '0');
  try {
    storedId.set(id);
  } catch (error) {
    // A full disk must not keep the app from starting.
    console.warn('the install id is not stored', error);
  }
  return id;
}

/** What every crash report says of phone and build. */
export function deviceTags(): Tags {
  return {
    os: device.os.toLowerCase(),
    os_version: device.osVersion ?? 'unknown',
    sdk_int: device.apiLevel === null ? '' : String(device.apiLevel),
    device_manufacturer: device.manufacturer ?? 'unknown',
    device_model: device.modelName ?? 'unknown',
    build_sha: jsCommit() ?? 'dev',
    js_source: jsSource(),
    install_id: installId(),
  };
}

export function sentryEnvironment(): 'production' | 'ci' {
  return device.real ? 'production' : 'ci';
}
