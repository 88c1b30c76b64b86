import { storedValue } from '../../platform/observable';
import type { CanWheelSpeed } from '../../vehicle/can/canWheelSpeed';
import type { VehicleLinkCore } from '../../vehicle/link/vehicleLinkCore';

/** Switches for what is on trial, and for developers. */
export interface DevSettings {
  /** Emulated adapters are offered beside real ones. */
  showEmulators: boolean;
  /** The map shows what the map matcher considers. */
  showParticles: boolean;
  /** The map screen offers to withhold the satellites. */
  outageButton: boolean;
  /** Follows drives without the car's speed. */
  phoneOnly: boolean;
  /** The car's speed comes from its CAN bus. */
  wheelSpeed: boolean;
  /** So do its turns; only together with `wheelSpeed`. */
  wheelYaw: boolean;
  /** Anonymous reports of how well that works with this kind of car. */
  carReports: boolean;
  /** How often a running engine is asked for its rpm. */
  rpmPeriodS: number;
  /** Other navigation apps get the position. */
  positionShare: boolean;
}

export const DEV_SETTINGS_VERSION = 2;

export const DEFAULT_DEV_SETTINGS: DevSettings = {
  showEmulators: false,
  showParticles: false,
  outageButton: false,
  phoneOnly: false,
  wheelSpeed: true,
  wheelYaw: true,
  carReports: true,
  rpmPeriodS: 5,
  positionShare: false,
};

/** The version that brought a switch: what older ones stored under its name was never the user's choice. */
const SINCE: Partial<Record<keyof DevSettings, number>> = { wheelYaw: 2 };

type StoredSettings = Partial<DevSettings> & { version?: unknown };

export function loadDevSettings(stored: StoredSettings | null, defaults: DevSettings): DevSettings {
  if (!stored) return defaults;
  const version = typeof stored.version === 'number' ? stored.version : 1;
  const names = Object.keys(defaults) as (keyof DevSettings)[];
  const known = names.filter(name => (SINCE[name] ?? 0) <= version && Object.hasOwn(stored, name));
  return { ...defaults, ...Object.fromEntries(known.map(name => [name, stored[name]])) };
}

export const devSettings = storedValue<DevSettings>('dev.settings', {
  fallback: DEFAULT_DEV_SETTINGS,
  read: text => loadDevSettings(JSON.parse(text), DEFAULT_DEV_SETTINGS),
  write: settings => JSON.stringify({ ...settings, version: DEV_SETTINGS_VERSION }),
});

/** The services that the switches turn. */
export interface SwitchedServices {
  link: Pick<VehicleLinkCore, 'setRpmPeriods'>;
  can: Pick<CanWheelSpeed, 'start' | 'stop' | 'forgetFailures'>;
  position: {
    setSimulatedOutage(on: boolean): void;
    setPhoneOnly(on: boolean): void;
    setWheelYaw(on: boolean): void;
  };
  note(text: string): void;
}

/** Stores the change and turns the services that it concerns, also when the value is the old one or the disk is full. */
export function setDevSettings(patch: Partial<DevSettings>, services: SwitchedServices): void {
  try {
    devSettings.set({ ...devSettings.get(), ...patch });
  } finally {
    followChange(patch, services);
  }
}

function followChange(patch: Partial<DevSettings>, services: SwitchedServices): void {
  const { can, position, note } = services;
  if (patch.outageButton === false) position.setSimulatedOutage(false);
  if (patch.wheelSpeed !== undefined) {
    note(`can bus ${patch.wheelSpeed ? 'primary' : 'off'}`);
    // Switching it on is the driver's wish for another try.
    if (patch.wheelSpeed) can.forgetFailures();
  }
  applyDevSettings(services, patch);
}

/** Turns the services as the settings say: all of them, or those that a change concerns. */
export function applyDevSettings(
  { link, can, position }: Omit<SwitchedServices, 'note'>,
  changed: Partial<DevSettings> = devSettings.get(),
): void {
  const { phoneOnly, wheelSpeed, wheelYaw, rpmPeriodS } = devSettings.get();
  if (changed.phoneOnly !== undefined) position.setPhoneOnly(phoneOnly);
  if (changed.wheelSpeed !== undefined) {
    if (wheelSpeed) can.start();
    else can.stop();
  }
  if (changed.wheelSpeed !== undefined || changed.wheelYaw !== undefined)
    position.setWheelYaw(wheelSpeed && wheelYaw);
  if (changed.rpmPeriodS !== undefined) link.setRpmPeriods({ rpmPeriodRunningMs: 1000 * rpmPeriodS });
}
