import { Emitter } from '../../platform/emitter';
import type { ConnectResult, LinkTransport, TransportReply } from '../../vehicle/adapters/linkTransport';
import { compact } from '../../vehicle/elm/replies';
import type { Clock } from '../../vehicle/linkClock';
import { type AdapterSettings, factorySettings, runAtCommand, runStnCommand } from './adapterSettings';
import { type BroadcastSource, BusMonitor } from './busMonitor';
import { type Answer, EmulatedCar, type EmulatedVehicle, SEARCHING } from './emulatedVehicle';
import { type EmulatorProfile, GENUINE_PROFILE } from './emulatorProfiles';

const CONNECT_MS = 50;
const MONITOR_TICK_MS = 20;
const COUNTED_FRAME_MS = 10;
/** Longer than any caller waits. */
const NEVER_MS = 1e9;

type Freeze = 'until-reconnect' | 'for-good';

/**
 * An ELM327-type adapter with the car it is plugged into, down to line ends, echo, delays and quirks. The
 * vehicle link drives it like a real one; the fault switches make it misbehave.
 */
export class Elm327Emulator implements LinkTransport {
  readonly kind = 'emulator';
  readonly profile: EmulatorProfile;
  readonly settings: AdapterSettings = factorySettings();
  /** Every command received. */
  readonly log: string[] = [];
  commandCount = 0;

  protected readonly car: EmulatedCar;
  private readonly bus: BusMonitor;
  private readonly unsolicited = new Emitter<[text: string, rxUs: number]>();
  private readonly linkLost = new Emitter<[reason: string]>();

  protected connected = false;
  private firstCommand = true;
  private lastCommand = '';
  private monitoring = false;
  /** Counts the starts of the monitor: the loop of an earlier one ends. */
  private monitorRun = 0;

  private stopIgnored: 'next' | 'now' | null = null;
  private desyncWhen: ((command: string) => boolean) | null = null;
  private heldReply: string | null = null;
  /** Nobody waited for the search for the car's protocol, which goes on until then. */
  private searchEndsUs = 0;
  private frozen: Freeze | null = null;
  private freezeAtMonitor: Freeze | null = null;
  private poweredOff = false;
  private powerOffAtMonitor = false;

  constructor(
    protected readonly clock: Clock,
    profile: Partial<EmulatorProfile> = {},
  ) {
    this.profile = { ...GENUINE_PROFILE, ...profile };
    this.bus = new BusMonitor(this.profile, this.settings, () => this.vehicle.ignition);
    this.car = new EmulatedCar(this.profile, this.settings, () => this.bus.filteredLines()[0]);
    for (const command of this.profile.sentBefore ?? []) this.interpret(command);
  }

  protected get isFrozen(): boolean {
    return this.frozen !== null;
  }

  get vehicle(): Readonly<EmulatedVehicle> {
    return this.car.vehicle;
  }

  setVehicle(change: Partial<EmulatedVehicle>): void {
    Object.assign(this.car.vehicle, change);
  }

  setBroadcastSource(source: BroadcastSource): void {
    this.bus.source = source;
  }

  /** Settings and the car stay as they are: the adapter keeps its power while nobody is connected. */
  async connect(): Promise<ConnectResult> {
    await this.clock.sleep(CONNECT_MS);
    if (this.poweredOff) throw new Error('adapter not reachable');
    this.connected = true;
    this.firstCommand = true;
    if (this.frozen === 'until-reconnect') this.frozen = null;
    return { deviceInfo: { name: 'Emulator', model: this.profile.banner } };
  }

  async disconnect(): Promise<void> {
    this.connected = false;
  }

  async exchange(command: string, timeoutMs: number): Promise<TransportReply> {
    const txUs = this.clock.nowUs();
    if (!this.connected) throw new Error('not connected');
    this.commandCount++;
    this.log.push(command);

    const ok = (raw: string): TransportReply => {
      const rxUs = this.clock.nowUs();
      return { raw, status: 'ok', txUs, rxFirstUs: rxUs, rxUs };
    };
    const timeout = async (raw = ''): Promise<TransportReply> => {
      await this.clock.sleep(timeoutMs);
      return { raw, status: 'timeout', txUs, rxUs: this.clock.nowUs() };
    };

    if (this.frozen) return timeout();
    if (this.profile.resetsDropLink && /^AT(Z|WS)$/.test(compact(command))) {
      this.dropLink();
      throw Object.assign(new Error('link lost'), { code: 'link-lost' });
    }
    if (this.monitoring) {
      if (this.stopIgnored === 'next') {
        this.stopIgnored = 'now';
        return timeout();
      }
      this.monitoring = false;
      this.stopIgnored = null;
      await this.clock.sleep(this.profile.atLatencyMs);
      return ok(this.reply([...this.bus.dueLines(this.clock.nowUs()), 'STOPPED']));
    }
    const deaf = !this.profile.isElm || (this.profile.dropFirstCommand && this.firstCommand);
    this.firstCommand = false;
    if (deaf) return timeout();
    if (this.heldReply !== null) {
      const held = this.heldReply;
      this.heldReply = null;
      await this.clock.sleep(this.profile.atLatencyMs);
      return ok(held);
    }

    if (txUs < this.searchEndsUs) {
      // Any character ends a search, and is lost with it.
      this.searchEndsUs = 0;
      this.car.endSearch();
      await this.clock.sleep(this.profile.atLatencyMs);
      return ok(this.reply(['STOPPED']));
    }

    // A bare line end repeats the last command.
    const text = compact(command) || this.lastCommand;
    this.lastCommand = text;
    // Read first, so that switching the echo off is itself echoed.
    const echoed = this.settings.echo ? command + this.profile.lineEnding : '';
    const answer = this.interpret(text);
    if (answer.delayMs > timeoutMs) {
      if (answer.lines[0] !== SEARCHING) return timeout();
      this.searchEndsUs = txUs + answer.delayMs * 1000;
      return timeout(echoed + SEARCHING);
    }
    await this.clock.sleep(answer.delayMs);
    const reply = (this.profile.nulBytes ? '\0' : '') + echoed + this.reply(answer.lines);
    if (!this.desyncWhen?.(text)) return ok(reply);
    this.desyncWhen = null;
    this.heldReply = reply;
    return ok(this.reply(['STOPPED']));
  }

  /** Takes "STM" alone, which starts an STN chip's monitor; everything else is lost. */
  async writeRaw(text: string): Promise<void> {
    if (!this.connected) throw new Error('not connected');
    this.log.push(text.trim());
    if (this.frozen || text.trim().toUpperCase() !== 'STM' || this.profile.stn === null) return;
    if (this.powerOffAtMonitor) {
      this.powerOffAtMonitor = false;
      this.poweredOff = true;
      this.frozen = 'for-good';
    } else if (this.freezeAtMonitor) {
      this.frozen = this.freezeAtMonitor;
      this.freezeAtMonitor = null;
    } else {
      this.monitoring = true;
      this.bus.start(this.clock.nowUs());
      void this.monitorLoop();
    }
  }

  onUnsolicited(listener: (text: string, rxUs: number) => void): () => void {
    return this.unsolicited.on(listener);
  }

  onLinkLost(listener: (reason: string) => void): () => void {
    return this.linkLost.on(listener);
  }

  /** An earlier session keeps the ECU of a K-line car busy. */
  holdEcuSession(ms: number): void {
    this.settings.klineOpen = false;
    this.car.ecuSessionUntilUs = this.clock.nowUs() + ms * 1000;
  }

  /** One answer comes a command late: the next one that `when` accepts is answered "STOPPED". */
  desyncOnce(when: (command: string) => boolean = () => true): void {
    this.desyncWhen = when;
  }

  /** The adapter answers nothing any more, until the next connect or until `powerOn`. */
  freeze(untilReconnect = true): void {
    this.frozen = untilReconnect ? 'until-reconnect' : 'for-good';
    this.monitoring = false;
  }

  /** The next start of the monitor freezes the adapter. */
  freezeInMonitor(untilReconnect = true): void {
    this.freezeAtMonitor = untilReconnect ? 'until-reconnect' : 'for-good';
  }

  /** The next start of the monitor turns the adapter off. */
  powerOffInMonitor(): void {
    this.powerOffAtMonitor = true;
  }

  powerOn(): void {
    this.poweredOff = false;
    this.frozen = null;
  }

  /** More was on the bus than the adapter could pass on: a running monitor ends. */
  overflow(): void {
    if (!this.monitoring) return;
    this.monitoring = false;
    this.unsolicited.emit(this.reply(['BUFFER FULL']), this.clock.nowUs());
  }

  /** A running monitor does not hear the next stop, and falls silent. */
  ignoreNextStop(): void {
    this.stopIgnored = 'next';
  }

  dropLink(reason = 'emulated link loss'): void {
    if (!this.connected) return;
    this.connected = false;
    this.linkLost.emit(reason);
  }

  private interpret(text: string): Answer {
    const { profile, settings } = this;
    const counted = profile.stn === null ? null : /^STM(\d+)$/.exec(text);
    if (counted) return this.countedMonitor(Number(counted[1]));
    if (/^[0-9A-F]+$/.test(text)) return this.car.ask(text, this.clock.nowUs());
    const delayMs = profile.atLatencyMs;
    if (text.startsWith('AT')) {
      return { lines: runAtCommand(text.slice(2), settings, profile, this.car.batteryV()), delayMs };
    }
    if (text.startsWith('ST')) return { lines: runStnCommand(text.slice(2), settings, profile), delayMs };
    return { lines: ['?'], delayMs };
  }

  /** A monitor that ends by itself after a number of frames; on a silent bus it never does. */
  private countedMonitor(count: number): Answer {
    if (this.profile.stmCountUnsupported) return { lines: ['?'], delayMs: this.profile.atLatencyMs };
    const heard = this.bus.filteredLines();
    if (heard.length === 0) return { lines: [], delayMs: NEVER_MS };
    const lines = Array.from({ length: count }, (_, i) => heard[i % heard.length]);
    return { lines, delayMs: count * COUNTED_FRAME_MS };
  }

  private reply(lines: string[]): string {
    const end = this.profile.lineEnding;
    return `${lines.join(end)}${end}${end}>`;
  }

  private async monitorLoop(): Promise<void> {
    const run = ++this.monitorRun;
    for (;;) {
      await this.clock.sleep(MONITOR_TICK_MS);
      if (!this.monitoring || !this.connected || run !== this.monitorRun) return;
      if (this.stopIgnored === 'now') continue;
      const nowUs = this.clock.nowUs();
      const lines = this.bus.dueLines(nowUs);
      const end = this.profile.lineEnding;
      if (lines.length > 0) this.unsolicited.emit(lines.join(end) + end, nowUs);
    }
  }
}
