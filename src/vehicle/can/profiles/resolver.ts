/*
 * Turns the names in a mapping into functions that read values from a frame's bytes.
 * `resolveProfile` first asks `has` which fields the DBC file offers, then has the `Resolver`
 * build a reader for each one that is there. Every lookup goes through `field`, which also records
 * the message in `ids`, so the finished profile lists just the messages that its readers use.
 * Layouts are worked out once, here; the readers only decode.
 */
import type { CanProfile, FourWheels, GearReading, Reader, WheelReader } from './carProfile';
import {
  type BrakeField,
  type Field,
  type Gear,
  type GearField,
  type Mapping,
  type SpeedUnit,
  WHEELS,
  type WheelField,
} from './mapping';
import { readSignal, type SignalLayout, signal } from './signalCodec';
import { type DbcEntry, SIGNALS } from './signalDatabase';

/**
 * Factors to metres per second: 36 km/h / 3.6 = 10.
 */
const MPS_PER: Record<SpeedUnit, number> = { kph: 1 / 3.6, mph: 0.44704, mps: 1 };
const RAD_PER = { 'deg/s': Math.PI / 180, 'rad/s': 1 };

/** What DBC files call the gears, besides their letters. */
const GEAR_NAMES: Record<Gear, string> = {
  P: 'PARK',
  R: 'REVERSE',
  N: 'NEUTRAL',
  D: 'DRIVE',
  E: 'ECO',
  T: 'MANUAL',
  S: 'SPORT',
  L: 'LOW',
  B: 'BRAKE',
};

/** Binds a mapping of the makes table to the messages of one DBC file; what the file lacks is left out. */
export function resolveProfile(make: string, mapping: Mapping, dbcName: string): CanProfile {
  // Throws when the DBC file itself is unknown, whereas a missing field is merely left out.
  const resolver = new Resolver(dbcName);
  const { wheels, speed = [], gear = [], steer = [], brake = [], yaw = [] } = mapping;
  // Keeps the order, so the first field left is still the preferred one.
  const present = <F extends Field>(fields: F[]) => fields.filter(field => resolver.has(field));

  // All four wheels or none. `has` doesn't look at `dir`: a direction signal that the file lacks
  // makes `wheel` throw.
  const hasWheels = wheels && WHEELS.every(wheel => resolver.has(wheels[wheel]));
  const wheelReaders = hasWheels
    ? (WHEELS.map(wheel => resolver.wheel(wheels[wheel], MPS_PER[wheels.unit])) as FourWheels<WheelReader>)
    : undefined;
  // Wheels that share a message share its id, which is why `speedIds` goes through a Set. Messages
  // read only for a direction are in `ids` but not there.
  const speedReaders = present(speed).map(field => resolver.value(field, MPS_PER[field.unit]));
  return {
    key: `${make}/${mapping.name}/${dbcName}`,
    make,
    mapping: mapping.name,
    dbc: dbcName,
    dbcOnly: mapping.dbcOnly ?? false,
    wheels: wheelReaders,
    speed: speedReaders,
    gear: present(gear).map(field => resolver.gear(field)),
    steer: present(steer).map(field => resolver.value(field, 1)),
    brake: present(brake).map(field => resolver.flag(field)),
    yaw: present(yaw).map(field => resolver.value(field, RAD_PER[field.unit])),
    ids: resolver.ids,
    speedIds: [...new Set([...(wheelReaders ?? []), ...speedReaders].map(({ id }) => id))],
  };
}

/** Makes the readers of one DBC file, and keeps count of the messages they need. */
export class Resolver {
  readonly ids: CanProfile['ids'] = new Map();
  private readonly dbc: DbcEntry;

  constructor(private readonly dbcName: string) {
    const dbc = SIGNALS.dbcs[dbcName];
    if (!dbc) throw missing(`no DBC ${dbcName}`);
    this.dbc = dbc;
  }

  /**
   * Records nothing in `ids`, so asking for a field doesn't make its message an expected one.
   */
  has({ msg, sig, plus, signSig }: Field): boolean {
    const sigs = this.dbc.msgs[msg]?.sigs;
    return [sig, plus, signSig].every(name => name === undefined || sigs?.[name] !== undefined);
  }

  field({ msg, sig }: Pick<Field, 'msg' | 'sig'>): { id: number; signal: SignalLayout } {
    const message = this.dbc.msgs[msg];
    const tuple = message?.sigs[sig];
    if (!tuple) throw missing(`${this.dbcName}: no ${msg}.${sig}`);
    this.ids.set(message.id, { msg, size: message.size });
    return { id: message.id, signal: signal(tuple) };
  }

  /**
   * The sign applies to the sum, so `plus` is added first: 100 and 200 with the sign signal at 1
   * and a scale of 0.5 give -150 before the unit factor. Data too short for the main or the added
   * signal gives NaN.
   */
  value(field: Field, factor: number): Reader<number> {
    const { id, signal: main } = this.field(field);
    const { msg, plus, signSig, scale = 1 } = field;
    const second = plus === undefined ? null : this.field({ msg, sig: plus }).signal;
    const sign = signSig === undefined ? null : this.field({ msg, sig: signSig }).signal;
    const read: Reader<number>['read'] = (data, length) => {
      let value = readSignal(main, data, length);
      if (second) value += readSignal(second, data, length);
      if (sign && readSignal(sign, data, length) === 1) value = -value;
      return value * scale * factor;
    };
    return { id, read };
  }

  /**
   * The direction may come in another message than the speed, so it has its own id. Any value but
   * `reverse` counts as forwards.
   */
  wheel(field: WheelField, factor: number): WheelReader {
    const speed = this.value(field, factor);
    if (!field.dir) return speed;
    const { reverse } = field.dir;
    const { id, signal: layout } = this.field(field.dir);
    return {
      ...speed,
      dir: { id, read: (data, length) => (readSignal(layout, data, length) === reverse ? -1 : 1) },
    };
  }

  gear(field: GearField): Reader<GearReading> {
    const { id, signal: layout } = this.field(field);
    const gears = field.kind === 'selector' ? this.gears(field) : null;
    // A lamp can't tell the forward gears apart: off reads as D, on as R. A selector value without
    // a gear gives null.
    const gearOf = (raw: number): Gear | null => {
      if (Number.isNaN(raw)) return null;
      return gears ? (gears[raw] ?? null) : raw === 0 ? 'D' : 'R';
    };
    const read = (data: ArrayLike<number>, length?: number) => {
      const raw = readSignal(layout, data, length);
      return { raw, gear: gearOf(raw) };
    };
    return { id, read };
  }

  flag(field: BrakeField): Reader<boolean | null> {
    const { id, signal: layout } = this.field(field);
    const { on } = field;
    const isOn = (value: number) => {
      if (on === 'nonzero') return value !== 0;
      return 'eq' in on ? on.eq.includes(value) : value >= on.ge;
    };
    // The NaN test must come first: NaN differs from 0, so a frame that is too short would
    // otherwise count as braking under 'nonzero'.
    const read = (data: ArrayLike<number>, length?: number) => {
      const value = readSignal(layout, data, length);
      return Number.isNaN(value) ? null : isOn(value);
    };
    return { id, read };
  }

  /**
   * Values in the mapping replace the labels altogether; the two aren't merged.
   */
  private gears({ msg, sig, values }: GearField): Record<number, Gear | undefined> {
    if (values) return values;
    const labels = Object.entries(this.dbc.values?.[`${msg}.${sig}`] ?? {});
    return Object.fromEntries(labels.map(([raw, label]) => [raw, gearOfLabel(label)]));
  }
}

/**
 * The whole label must match, in any case: "Park" gives P, "Park lock" nothing.
 */
function gearOfLabel(label: string): Gear | undefined {
  const text = label.toUpperCase();
  return (Object.keys(GEAR_NAMES) as Gear[]).find(gear => text === gear || text === GEAR_NAMES[gear]);
}

function missing(what: string): Error {
  return new Error(`${what} in signals.json (npm run signals makes it anew from the makes table)`);
}
