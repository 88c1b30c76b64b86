import type { KvStore } from '../../platform/kvStore';
import {
  type Fields,
  getRecords,
  isListOf,
  isNumber,
  isRecord,
  isRecordOf,
  isText,
  optional,
  orNull,
} from '../../platform/records';
import type { ConnectResult, GattTriple } from '../adapters/linkTransport';
import type { VehicleReading } from '../obd/vehicleInit';
import type { AdapterInfo, VehicleInfo } from './linkSnapshot';

const ADAPTERS_KEY = 'vehicleLink.adapters';
const CARS_KEY = 'vehicleLink.cars';
const CARS_KEPT = 8;

export interface RememberedAdapter {
  id: string;
  transport: string;
  name: string | null;
  /** Where its UART was found. */
  gatt?: GattTriple;
  adapter?: AdapterInfo;
  /** UTC milliseconds. */
  lastVerifiedAt: number;
  /** The OBD protocol the car last answered on; null when the adapter did not tell. */
  protocolNumber?: number | null;
  /** Present only in records of earlier versions. */
  vin?: string;
}

/** A car without a readable VIN is remembered by its protocol and build alone. */
export interface RememberedCar {
  vin: string | null;
  protocolNumber: number | null;
  /** As it was first told. */
  build?: string[];
  /** UTC milliseconds. */
  seenAt: number;
}

const ADAPTER: Fields<RememberedAdapter> = {
  id: isText,
  transport: isText,
  name: [orNull(isText), null],
  gatt: optional(isRecordOf({ service: isText, notify: isText, write: isText })),
  adapter: optional(isRecordOf({ deviceId: isText, transport: isText, capabilities: isRecord })),
  lastVerifiedAt: [isNumber, 0],
  protocolNumber: optional(orNull(isNumber)),
  vin: optional(isText),
};

const CAR: Fields<RememberedCar> = {
  vin: orNull(isText),
  protocolNumber: [orNull(isNumber), null],
  build: optional(isListOf(isText)),
  seenAt: [isNumber, 0],
};

/** The adapters that were verified and the cars that were seen, the latest first. */
export class LinkMemory {
  constructor(
    private readonly store: KvStore,
    private readonly nowMs: () => number,
  ) {}

  adapters(): RememberedAdapter[] {
    return getRecords(this.store, ADAPTERS_KEY, ADAPTER) ?? [];
  }

  adapter(id: string | null): RememberedAdapter | undefined {
    return this.adapters().find(record => record.id === id);
  }

  rememberAdapter(info: AdapterInfo, connected: ConnectResult): void {
    const { deviceId: id, transport, name } = info;
    const stored = this.adapter(id);
    const record: RememberedAdapter = {
      ...stored,
      id,
      transport,
      name,
      gatt: connected.gatt ?? stored?.gatt,
      adapter: withoutConnection(info),
      lastVerifiedAt: this.nowMs(),
    };
    this.store.setJson(ADAPTERS_KEY, [record, ...this.adapters().filter(other => other.id !== id)]);
  }

  patchAdapter(
    id: string | null,
    patch: Partial<Pick<RememberedAdapter, 'protocolNumber' | 'adapter'>>,
  ): void {
    const adapters = this.adapters();
    const i = adapters.findIndex(record => record.id === id);
    if (i < 0) return;
    const adapter = patch.adapter ? withoutConnection(patch.adapter) : adapters[i].adapter;
    adapters[i] = { ...adapters[i], ...patch, adapter };
    this.store.setJson(ADAPTERS_KEY, adapters);
  }

  forgetAdapter(id: string): void {
    this.store.setJson(
      ADAPTERS_KEY,
      this.adapters().filter(record => record.id !== id),
    );
  }

  cars(): RememberedCar[] {
    const stored = getRecords(this.store, CARS_KEY, CAR);
    if (stored) return stored;
    return this.adapters()
      .sort((a, b) => b.lastVerifiedAt - a.lastVerifiedAt)
      .flatMap(({ vin, protocolNumber = null, lastVerifiedAt }) =>
        vin ? [{ vin, protocolNumber, seenAt: lastVerifiedAt }] : [],
      );
  }

  /** Notes the car as the latest. One that did not tell its VIN is taken for the last of its protocol and build. */
  identifyCar(vehicle: VehicleReading, protocolNumber: number | null): VehicleInfo {
    const cars = this.cars();
    const seen = { protocolNumber, seenAt: this.nowMs() };
    const isAlike = (car: RememberedCar) =>
      car.protocolNumber === protocolNumber && isSameBuild(car.build, vehicle.build);
    if (vehicle.vin) {
      const { vin } = vehicle;
      const others = cars.filter(car => car.vin !== vin && (car.vin !== null || !isAlike(car)));
      const { build } = vehicle;
      this.storeCars([{ ...cars.find(car => car.vin === vin), vin, build, ...seen }, ...others]);
      return { ...vehicle, vinSource: 'read' };
    }
    const last = cars.find(isAlike);
    const vin = last?.vin ?? null;
    const build = last?.build ?? vehicle.build;
    this.storeCars([{ ...last, vin, build, ...seen }, ...cars.filter(car => car !== last)]);
    const known = { ...vehicle, build };
    return vin ? { ...known, vin, vinSource: 'remembered' } : known;
  }

  private storeCars(cars: RememberedCar[]): void {
    this.store.setJson(CARS_KEY, cars.slice(0, CARS_KEPT));
  }
}

/** The line of an ECU gets lost now and then, so one of the two may lack some. */
function isSameBuild(one: string[] = [], other: string[] = []): boolean {
  const [fewer, more] = one.length < other.length ? [one, other] : [other, one];
  return fewer.every(pids => more.includes(pids));
}

function withoutConnection({ connected: _, ...info }: AdapterInfo): AdapterInfo {
  return info;
}
