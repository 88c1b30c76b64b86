import { normalizeUuid, type UartProfile } from '../../platform/modules/gattUart';

/** The UART services of known adapter families, the commonest first. */
export const GATT_PROFILES: readonly UartProfile[] = [
  { id: 'fff0', service: 'FFF0', notify: 'FFF1', write: 'FFF2' },
  { id: 'ffe0', service: 'FFE0', notify: 'FFE1', write: 'FFE1' },
  { id: 'vgate', service: '18F0', notify: '2AF0', write: '2AF1' },
  {
    id: 'e781',
    service: 'E7810A71-73AE-499D-8C15-FAA9AEF0C3F2',
    notify: 'BEF8D6C9-9C21-4C9E-B632-BD58C1009F9F',
    write: 'BEF8D6C9-9C21-4C9E-B632-BD58C1009F9F',
  },
  { id: 'issc', service: '49535343-FE7D-4AE5-8FA9-9FAFD205E455' },
  {
    id: 'nus',
    service: '6E400001-B5A3-F393-E0A9-E50E24DCCA9E',
    notify: '6E400003-B5A3-F393-E0A9-E50E24DCCA9E',
    write: '6E400002-B5A3-F393-E0A9-E50E24DCCA9E',
  },
  { id: 'beef', service: 'BEEF' },
];

interface BrandPattern {
  pattern: RegExp;
  brand: string;
}

/** First match wins. */
export const NAME_PATTERNS: readonly BrandPattern[] = [
  { pattern: /obdlink/i, brand: 'OBDLink' },
  { pattern: /v-?link|vlinker|vgate|icar/i, brand: 'Vgate' },
  { pattern: /veepeak|obdcheck/i, brand: 'Veepeak' },
  { pattern: /lelink/i, brand: 'LELink' },
  { pattern: /carista/i, brand: 'Carista' },
  { pattern: /kiwi/i, brand: 'PLX Kiwi' },
  { pattern: /konnwei|kw\d{3}/i, brand: 'Konnwei' },
  { pattern: /viecar/i, brand: 'Viecar' },
  { pattern: /fixd/i, brand: 'FIXD' },
  { pattern: /unicarscan/i, brand: 'UniCarScan' },
  { pattern: /yawoa/i, brand: 'Yawoa' },
  { pattern: /tonwon/i, brand: 'Tonwon' },
  { pattern: /cyel/i, brand: 'CYEL' },
  { pattern: /microtech/i, brand: 'MicroTech' },
  { pattern: /obd|elm|327/i, brand: 'Generic ELM327' },
];

/** How the names of BLE adapters begin, in the letters they are advertised in: browsers compare them exactly. */
export const NAME_PREFIXES: readonly string[] = [
  'OBD',
  'ELM',
  'V-LINK',
  'vLinker',
  'IOS-Vlink',
  'Android-Vlink',
  'Vgate',
  'VEEPEAK',
  'Veepeak',
  'LELink',
  'Carista',
  'KONNWEI',
  'Viecar',
  'UniCarScan',
];

/** Adapters with a language of their own. */
export const NON_ELM_PATTERNS: readonly BrandPattern[] = [
  { pattern: /bluedriver/i, brand: 'BlueDriver (proprietary, not ELM327)' },
  { pattern: /xtool/i, brand: 'xTool (not ELM327)' },
];

/** Accessory protocols of the MFi adapters, with their brands. */
export const MFI_BRANDS: Readonly<Record<string, string | undefined>> = {
  'com.obdlink': 'OBDLink',
  'com.vgatemall': 'Vgate',
};

/** The system restores the Bluetooth connection of an ended app under this name. */
export const RESTORE_IDENTIFIER = 'ua.vurov.vehiclelink.central';

export function profileForService(uuid: string): UartProfile | undefined {
  return GATT_PROFILES.find(({ service }) => normalizeUuid(service) === normalizeUuid(uuid));
}

export function brandOf(name: string, patterns = NAME_PATTERNS): string | undefined {
  return patterns.find(({ pattern }) => pattern.test(name))?.brand;
}

/** Adapters whose maker has an app that updates their firmware. */
export type FirmwareUpdaterKind = 'obdlink' | 'vgate';

export function firmwareUpdaterFor(adapter: { id: string; name: string | null }): FirmwareUpdaterKind | null {
  const protocol = /^mfi:.*:([^:]*)$/.exec(adapter.id)?.[1];
  const brand = MFI_BRANDS[protocol ?? ''] ?? brandOf(adapter.name ?? '');
  if (brand === 'OBDLink') return 'obdlink';
  return brand === 'Vgate' ? 'vgate' : null;
}
