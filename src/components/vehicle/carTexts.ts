import type { Translate } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import type { EngineState } from '../../nav/mapmatch/inputs';
import type { DevSettings } from '../../services/settings/devSettings';
import type { Palette } from '../../theme/palette';
import type { LinkError, LinkSnapshot } from '../../vehicle/link/linkSnapshot';

export interface CarRow {
  labelKey: TextKey;
  value: string;
  color?: string;
}

export interface CarReading {
  link: Pick<LinkSnapshot, 'link' | 'engine' | 'lastSpeed' | 'speedFromCan' | 'canOff'>;
  settings: Pick<DevSettings, 'wheelSpeed' | 'wheelYaw'>;
  /** The wheels tell how the car turns. */
  turnsFromWheels: boolean;
  /** Some car has answered before. */
  isCarKnown: boolean;
}

/** What the car tells just now, and who tells it; nothing without a working adapter. */
export function carRows(
  { link, settings, turnsFromWheels, isCarKnown }: CarReading,
  palette: Pick<Palette, 'ok' | 'warn' | 'text2'>,
  t: Translate,
): CarRow[] {
  if (link.link !== 'polling' && link.link !== 'standby') return [];
  // Some cars are silent for good, above all electric ones: then that says nothing of the ignition.
  const engine = isCarKnown || link.engine !== 'ignition-off' ? link.engine : 'unknown';
  const { text, color } = carStateText(engine, palette, t);
  // Electric cars have no engine to tell of, and hybrids often drive without theirs.
  const drivesWithout = engine === 'engine-off' && shownKph(link.lastSpeed) > 0;
  const state: CarRow = { labelKey: 'carState', value: drivesWithout ? t('driving') : text, color };
  if (engine === 'ignition-off') return [state];
  const rows: CarRow[] = [
    state,
    // Of a car that fell silent the last speed would stand there for two minutes.
    { labelKey: 'carSpeed', value: speedText(engine === 'unknown' ? null : link.lastSpeed, t) },
    { labelKey: 'speedFrom', value: speedFromText({ ...link, wheelSpeed: settings.wheelSpeed }, t) },
  ];
  if (settings.wheelSpeed && settings.wheelYaw) {
    rows.push({ labelKey: 'turnsFrom', value: t(turnsFromWheels ? 'turnsFromWheels' : 'turnsFromPhone') });
  }
  return rows;
}

export function carStateText(
  engine: EngineState,
  { ok, warn, text2 }: Pick<Palette, 'ok' | 'warn' | 'text2'>,
  t: Translate,
): { text: string; color: string } {
  switch (engine) {
    case 'engine-running':
      return { text: t('carRunning'), color: ok.c };
    case 'engine-off':
      return { text: t('carEngineOff'), color: ok.c };
    case 'ignition-off':
      return { text: t('carIgnitionOff'), color: text2 };
    case 'unknown':
      return { text: t('carWaiting'), color: warn.c };
  }
}

function speedText(lastSpeed: LinkSnapshot['lastSpeed'], t: Translate): string {
  if (!lastSpeed) return t('unavailableValue');
  const speed = `${shownKph(lastSpeed)} ${t('speed')}`;
  return lastSpeed.speedMps < 0 ? `${speed} · ${t('reverseGear')}` : speed;
}

const shownKph = (speed: LinkSnapshot['lastSpeed']) => Math.round(speed?.raw ?? 0);

export function speedFromText(
  {
    wheelSpeed,
    speedFromCan,
    canOff,
  }: { wheelSpeed: boolean } & Pick<LinkSnapshot, 'speedFromCan' | 'canOff'>,
  t: Translate,
): string {
  if (wheelSpeed && speedFromCan) return t('speedFromWheels');
  return wheelSpeed && canOff === 'firmware' ? `OBD · ${t('wheelsFroze')}` : 'OBD';
}

const KNOWN_ERRORS: Partial<Record<LinkError['code'], TextKey>> = {
  'device-not-found': 'adapterUnreachable',
  'no-uart-service': 'adapterStrange',
  'not-elm327': 'adapterStrange',
  'no-speed-pid': 'carTellsNoSpeed',
  'adapter-silent': 'adapterSilent',
  'bluetooth-off': 'bluetoothOff',
  'bluetooth-unauthorized': 'bluetoothDenied',
};

export function linkErrorText(error: LinkError, t: Translate): string {
  if (gattDumpOf(error)) return t('adapterUnknown');
  if (error.nativeCode === 'timeout') return t('adapterUnreachable');
  const known = KNOWN_ERRORS[error.code];
  if (known) return t(known);
  return error.message ? `${error.code}: ${error.message}` : error.code;
}

/** The Bluetooth services of an adapter that no profile fits, for its drivers to send in. An empty list helps nobody. */
export function gattDumpOf(error: LinkError | null): string | null {
  return error?.message?.startsWith('[{') ? error.message : null;
}

/** Nothing where no search has heard the device. */
export function signalBars(rssi?: number): string {
  if (rssi === undefined) return '';
  if (rssi >= -60) return '▂▄▆█';
  if (rssi >= -70) return '▂▄▆';
  return rssi >= -80 ? '▂▄' : '▂';
}
