import { hex } from '../../vehicle/hex';
import { type AdapterSettings, BROADCAST_HEADER, passes } from './adapterSettings';
import { type EmulatorProfile, isCan } from './emulatorProfiles';

export interface EmulatedVehicle {
  ignition: boolean;
  rpm: number;
  speedKph: number;
  /** Fixes the rpm answer, as cars with a frozen reading do. */
  rpmLatched?: number;
}

export interface Answer {
  lines: string[];
  delayMs: number;
}

/** What an adapter says at once when it begins to look for the car's protocol. */
export const SEARCHING = 'SEARCHING...';

/** PIDs 01, 04, 05, 0C, 0D, 0F, 11, 1C and 20. */
const SUPPORTED_PIDS = [0x98, 0x1a, 0x80, 0x11];
/** PIDs 01, 04, 05, 0D, 0F, 11, 1C and 20, without the engine's speed (0C). */
const SUPPORTED_WITHOUT_RPM = [0x98, 0x0a, 0x80, 0x11];

/** The car behind the adapter: its ECUs and what they answer. */
export class EmulatedCar {
  readonly vehicle: EmulatedVehicle = { ignition: true, rpm: 800, speedKph: 0 };
  /** Until when the ECU of a K-line car is held by its present session. */
  ecuSessionUntilUs = 0;
  vinRequests = 0;
  rpmReads = 0;
  speedReads = 0;

  constructor(
    private readonly profile: EmulatorProfile,
    private readonly settings: AdapterSettings,
    /** A bus message that gets into answers, on adapters that let them. */
    private readonly leakedLine: () => string | undefined,
  ) {}

  batteryV(): number {
    const { ignition, rpm } = this.vehicle;
    if (!ignition) return 12.4;
    return rpm > 300 ? 14.2 : 12.2;
  }

  /** A request of hex digits: mode, PID and perhaps the number of answers to wait for. */
  ask(request: string, nowUs: number): Answer {
    const { profile, settings, vehicle } = this;
    const carriesSearch = settings.protocol === 0 && !settings.searched;
    const searchMs = carriesSearch ? profile.searchMs : 0;
    const unable = { lines: [SEARCHING, 'UNABLE TO CONNECT'], delayMs: profile.searchMs };
    const afterWait = (line: string) => ({ lines: [line], delayMs: searchMs + profile.noDataWaitMs });

    if (carriesSearch) {
      if (!vehicle.ignition) return unable;
      settings.searched = true;
    }
    if (settings.protocol !== 0 && settings.protocol !== profile.carProtocol) {
      if (!isCan(settings.protocol)) return afterWait('BUS INIT: ...ERROR');
      // Protocols 6 and 7 differ in their ids alone, as do 8 and 9.
      const isSameBitRate = settings.protocol >> 1 === profile.carProtocol >> 1;
      return afterWait(isSameBitRate ? 'NO DATA' : 'CAN ERROR');
    }
    if (!vehicle.ignition) return afterWait('NO DATA');
    if (!this.holdKlineSession(nowUs, searchMs)) {
      if (!carriesSearch) return afterWait('BUS INIT: ...ERROR');
      settings.searched = false;
      return unable;
    }

    const hasCount = request.length % 2 === 1;
    if (hasCount && !profile.supportsResponseCount) return { lines: ['?'], delayMs: profile.atLatencyMs };
    const service = request.slice(0, 4);
    if (service === '0902') return this.vinAnswer(searchMs);

    const lines = this.answers(service)
      .filter(({ ecu }) => settings.header === BROADCAST_HEADER || ecu === settings.header + 8)
      .filter(({ ecu }) => !settings.receiveFilter || passes(ecu, settings.receiveFilter))
      .map(({ ecu, data }) => this.frame(ecu, data));
    if (lines.length === 0) return afterWait('NO DATA');
    const leaked = profile.passFiltersLeak ? this.leakedLine() : undefined;
    if (leaked !== undefined) lines.unshift(leaked);

    const delayMs = searchMs + profile.obdLatencyMs;
    const heard = hasCount
      ? { lines: lines.slice(0, Number.parseInt(request.slice(-1), 16)), delayMs }
      : { lines, delayMs: delayMs + profile.multiResponseWaitMs };
    if (carriesSearch) heard.lines.unshift(SEARCHING);
    return heard;
  }

  /** The search was broken off: the next request starts it anew. */
  endSearch(): void {
    this.settings.searched = false;
    this.settings.klineOpen = false;
    this.ecuSessionUntilUs = 0;
  }

  /** False while the ECU of a K-line car is still held by an earlier session. */
  private holdKlineSession(nowUs: number, searchMs: number): boolean {
    const { klineSessionMs } = this.profile;
    if (klineSessionMs === undefined) return true;
    if (!this.settings.klineOpen) {
      if (nowUs < this.ecuSessionUntilUs) return false;
      this.settings.klineOpen = true;
    }
    this.ecuSessionUntilUs = nowUs + (searchMs + klineSessionMs) * 1000;
    return true;
  }

  private answers(service: string): { ecu: number; data: number[] }[] {
    const { ecus, speedEcus = ecus, blindEcu, noRpm } = this.profile;
    if (service === '0100') {
      const supported = noRpm === true ? SUPPORTED_WITHOUT_RPM : SUPPORTED_PIDS;
      return ecus.map(ecu => ({ ecu, data: [0x41, 0x00, ...supported] }));
    }
    if (service === '010D') {
      const kph = Math.round(this.vehicle.speedKph) & 0xff;
      const told = speedEcus.map(ecu => ({ ecu, data: [0x41, 0x0d, ecu === blindEcu ? 0 : kph] }));
      return blindEcu !== undefined && this.speedReads++ % 2 ? told.reverse() : told;
    }
    if (service === '010C' && !noRpm) {
      const quarters = this.rpmQuarters();
      return [{ ecu: ecus[0], data: [0x41, 0x0c, (quarters >> 8) & 0xff, quarters & 0xff] }];
    }
    return [];
  }

  /** A running engine is never perfectly even. */
  private rpmQuarters(): number {
    const { rpm, rpmLatched } = this.vehicle;
    if (rpmLatched !== undefined) return Math.round(rpmLatched * 4);
    return rpm > 0 ? Math.round(rpm * 4) + (this.rpmReads++ % 3) - 1 : 0;
  }

  /** One ECU's answer as the adapter prints it. */
  private frame(ecu: number, data: number[]): string {
    if (!this.settings.headers) return this.bytes(data);
    if (isCan(this.profile.carProtocol)) return this.join([hex(ecu), this.bytes([data.length, ...data])]);
    const message = [0x80 + data.length, 0xf1, ecu, ...data];
    const checksum = message.reduce((sum, byte) => sum + byte, 0) & 0xff;
    return this.bytes([...message, checksum]);
  }

  private vinAnswer(searchMs: number): Answer {
    const { profile, settings } = this;
    const [engineEcu] = profile.ecus;
    const answerMs = searchMs + profile.obdLatencyMs;
    if (settings.header !== BROADCAST_HEADER && settings.header !== engineEcu - 8) {
      return { lines: ['7F0912'], delayMs: answerMs };
    }
    if (this.vinRequests++ < profile.vinMisses) {
      return { lines: ['NO DATA'], delayMs: searchMs + profile.noDataWaitMs };
    }
    const lines = isCan(profile.carProtocol) ? this.vinFrames() : this.vinLines(engineEcu);
    return { lines, delayMs: answerMs + profile.multiResponseWaitMs };
  }

  /** A CAN car: one long message, whose frames the adapter numbers. */
  private vinFrames(): string[] {
    const payload = [0x49, 0x02, 0x01, ...codes(this.profile.vin)];
    const lines = [hex(payload.length, 3), this.join(['0:', this.bytes(payload.slice(0, 6))])];
    for (let i = 1, at = 6; at < payload.length; i++, at += 7) {
      lines.push(this.join([`${i % 16}:`, this.bytes(payload.slice(at, at + 7))]));
    }
    return lines;
  }

  /** A K-line car: five messages of four characters, the first filled up with zeros. */
  private vinLines(ecu: number): string[] {
    const text = [0, 0, 0, ...codes(this.profile.vin)];
    return [1, 2, 3, 4, 5].map(n => this.frame(ecu, [0x49, 0x02, n, ...text.slice(4 * n - 4, 4 * n)]));
  }

  private bytes(data: number[]): string {
    return this.join(data.map(byte => hex(byte, 2)));
  }

  private join(parts: string[]): string {
    return parts.join(this.settings.spaces ? ' ' : '');
  }
}

function codes(text: string): number[] {
  return [...text].map(char => char.charCodeAt(0));
}
