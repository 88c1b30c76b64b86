import type { ConnectResult } from '../adapters/linkTransport';
import { type CommandSender, type ExchangeRecord, Priority } from '../elm/exchange';
import { quoteShape } from '../elm/quote';
import { SessionClosedError } from '../elm/session';
import { hex } from '../hex';
import type { Clock } from '../linkClock';
import type { EngineStateMachine } from '../obd/engineState';
import { hearAgain } from '../obd/pinnedEcu';
import { interpretPoll, ObdPoller, type PollerConfig, type RpmPeriods, speedSample } from '../obd/poller';
import {
  type AdapterMet,
  askForCar,
  carAnswered,
  isAdapter,
  type ProbeOptions,
  type ProbeResult,
  probeAdapter,
  searchProtocols,
  warmReset,
  wrongBus,
} from '../obd/probe';
import { initVehicle, NO_CAPABILITIES, type PollSettings } from '../obd/vehicleInit';
import type { CanListening } from './canListening';
import type { DeviceIdentity, DeviceList } from './devices';
import type { LinkFeed } from './feed';
import type { Line, LinkRun } from './line';
import type { AdapterInfo } from './linkSnapshot';
import type { LinkMemory } from './memory';
import type { SpeedSource } from './speedSource';
import { retryVin, vinNote } from './vinRetries';

/** Ends the detail of a "probe-failed" event after which the link tries again by itself. */
export const RECONNECTING = ', reconnecting';

/** How often the link asks for the speed, whatever else its poller is told. */
export const OBD_SPEED_HZ = 2;

const STANDBY_PROBE_MS = 5000;
/** A car whose engine is just being started is silent only for a moment. */
const FIRST_STANDBY_PROBE_MS = 1000;
/** On the wrong bus every fourth probe of a standby searches all protocols. */
const PROBES_PER_SEARCH = 4;

const MET_TEXTS: Record<NonNullable<AdapterMet>, string> = {
  monitoring: "still sending the bus's frames: it kept running, only the link was down",
  configured: 'set up as the last session left it: not reset or powered down since',
  defaults: 'at its defaults: reset or powered up since the last session',
};

export interface SessionRunnerDeps {
  clock: Clock;
  feed: LinkFeed;
  line: Line;
  memory: LinkMemory;
  devices: DeviceList;
  engine: EngineStateMachine;
  speed: SpeedSource;
  can: CanListening;
  standbyProbeMs?: number;
  pollerConfig?: Partial<PollerConfig>;
  /** The adapter is connected but silent: only a new connection can help. */
  onSilent(gen: number, reason: string): void;
  onFailure(gen: number, failure: unknown): void;
}

/**
 * Which adapters that fail the probe are to be tried again by the caller: all, none, or the likely ones, which are
 * silent or have worked before.
 */
export type ProbeRetries = 'all' | 'likely' | 'none';

/** The adapter failed the probe, and the caller is to try again. */
export class ProbeFailedError extends Error {}

type InitOutcome = 'polling' | 'no-vehicle' | 'error';

/** What happens on an open link: the adapter is verified, the car found and polled, and trouble mended. */
export class SessionRunner {
  private rpmPeriods: Partial<RpmPeriods> = {};

  constructor(private readonly deps: SessionRunnerDeps) {}

  setRpmPeriods(periods: Partial<RpmPeriods>): void {
    this.rpmPeriods = { ...this.rpmPeriods, ...periods };
    this.deps.line.run?.poller?.setRpmPeriods(periods);
  }

  /** Runs until polling has started or the link stopped on an error; waits for a car as long as it takes. */
  async run(
    run: LinkRun,
    connected: ConnectResult,
    device: DeviceIdentity,
    retries: ProbeRetries,
  ): Promise<void> {
    const { feed, memory, devices } = this.deps;
    run.session.exchanges.on(record => this.onExchange(run, record));
    feed.update({ link: 'probing' });
    const remembered = memory.adapter(device.id);
    const probe = await this.probe(run, remembered?.protocolNumber ?? 0);
    run.check();
    if (probe.met) feed.event('adapter-met', MET_TEXTS[probe.met]);
    if (!probe.ok) {
      const { failedStep = 'reset', silent } = probe;
      const isLikely = silent === true || remembered?.adapter !== undefined;
      const isRetried = retries === 'all' || (retries === 'likely' && isLikely);
      feed.event('probe-failed', failedStep + (isRetried ? RECONNECTING : ''));
      const message = `probe failed at ${failedStep}`;
      if (isRetried) throw new ProbeFailedError(message);
      await run.transport.disconnect().catch(() => {});
      run.check();
      const error =
        silent && remembered?.adapter
          ? { code: 'adapter-silent' as const, message: 'no answer to the reset' }
          : { code: 'not-elm327' as const, message };
      feed.update({ link: 'error', error });
      return;
    }
    for (const warning of probe.warnings) feed.event('probe-warning', warning);

    const { elmVersion, description, chip, suspectedClone, batteryV } = probe;
    const adapter: AdapterInfo = {
      deviceId: device.id,
      transport: device.transport,
      name: device.name,
      elmVersion,
      description,
      chip,
      suspectedClone,
      batteryV,
      capabilities: remembered?.adapter?.capabilities ?? NO_CAPABILITIES,
      connected,
    };
    feed.update({ adapter });
    memory.rememberAdapter(adapter, connected);
    devices.refresh();
    feed.event('verified', elmVersion ?? undefined);
    if (probe.foundProtocol !== null) {
      this.adoptProtocol(remembered?.protocolNumber ?? 0, probe.foundProtocol);
    }
    if (!probe.vehiclePresent || (await this.initAndPoll(run)) === 'no-vehicle') await this.standby(run);
  }

  /** Brings an adapter back that lost its settings or stopped answering. */
  async reinit(run: LinkRun, reason: string, frozen = false): Promise<void> {
    if (run.reiniting || this.deps.line.run !== run) return;
    run.reiniting = true;
    this.deps.feed.event('reinit', reason);
    run.shadow?.disable();
    try {
      const outcome = await this.wakeAndInit(run, frozen).finally(() => {
        run.reiniting = false;
      });
      if (outcome === 'no-vehicle') await this.standby(run);
    } catch (error) {
      this.deps.onFailure(run.gen, error);
    }
  }

  private async probe(run: LinkRun, protocol: number): Promise<ProbeResult> {
    const { feed, line } = this.deps;
    let sent = '';
    const send = this.setUpSender(run, (command, options) => {
      sent = command;
      return run.session.send(command, options);
    });
    const options: ProbeOptions = {
      protocol,
      onSearch: protocolSearch => {
        if (line.run === run) feed.update({ protocolSearch });
      },
      skipResets: line.skipResets,
    };
    try {
      const probe = await probeAdapter(send, options);
      if (probe.ok || probe.failedStep === 'reset') return probe;
      // It has called itself an ELM327, so an answer may have come late or garbled.
      return { ...(await probeAdapter(send, options)), met: probe.met };
    } catch (error) {
      // Some clones restart their Bluetooth together with the chip and would do so on every attempt.
      const restart = ['ATZ', 'ATWS'].indexOf(sent);
      if (restart >= 0 && line.gen === run.gen) line.skipResets = restart + 1;
      throw error;
    }
  }

  private cachedProtocol(): number {
    const { memory, feed } = this.deps;
    return memory.adapter(feed.snapshot.activeDeviceId)?.protocolNumber ?? 0;
  }

  private adoptProtocol(failed: number, found: number): void {
    const { feed, memory } = this.deps;
    feed.event(
      'protocol-search',
      `protocol ${hex(failed)} failed; ${found === 0 ? 'another' : hex(found)} answered`,
    );
    memory.patchAdapter(feed.snapshot.activeDeviceId, { protocolNumber: found || null });
  }

  /** Waits for a car to answer; ends when one was initialized. */
  private async standby(run: LinkRun): Promise<void> {
    const { engine, clock, feed, standbyProbeMs = STANDBY_PROBE_MS } = this.deps;
    const protocol = this.cachedProtocol();
    const send: CommandSender = (command, options) =>
      run.session.send(command, { ...options, priority: Priority.Rpm });
    // Each unanswered probe counts: without them a parked car would seem to run for ever.
    const noteSilence = () => engine.onObdResponse(false, clock.nowUs());
    const enter = () => {
      noteSilence();
      feed.update({ link: 'standby' });
    };

    enter();
    let misses = 0;
    let wasSilent = false;
    let hasSearched = false;
    for (let waitMs = FIRST_STANDBY_PROBE_MS; ; waitMs = standbyProbeMs) {
      await run.sleep(waitMs);
      const searches = protocol !== 0 && misses % PROBES_PER_SEARCH === PROBES_PER_SEARCH - 1;
      let answered: boolean;
      if (searches) {
        // A parked car is searched for again and again: told each time, it would flicker on the map all night.
        if (!hasSearched) feed.update({ protocolSearch: true });
        hasSearched = true;
        answered = await this.searchInStandby(run, send, protocol);
        misses++;
      } else {
        // An adapter that searches says so at once: after a silent probe there is no search to wait for.
        const answer = await askForCar(send, run.searchesProtocol && !wasSilent);
        answered = carAnswered(answer);
        misses = wrongBus(answer.status) ? misses + 1 : 0;
        wasSilent = isSilent(answer);
        if (wasSilent && (await hangs(send))) await this.reopen(run, 'no answer to the probe and ATI');
        if (answer.status === 'no-data' && !run.isBorrowed) await hearAgain(send, run.pinnedEcu);
      }
      run.check();
      if (answered) {
        if ((await this.initAndPoll(run)) !== 'no-vehicle') return;
        enter();
      } else {
        noteSilence();
        if (searches) await send(`ATSP${hex(protocol)}`, { timeoutMs: 1000 });
      }
    }
  }

  private async searchInStandby(run: LinkRun, send: CommandSender, protocol: number): Promise<boolean> {
    const { feed, line } = this.deps;
    try {
      const found = await searchProtocols(send);
      run.check();
      if (found !== null) this.adoptProtocol(protocol, found);
      return found !== null;
    } finally {
      if (line.run === run) feed.update({ protocolSearch: false });
    }
  }

  private async initAndPoll(run: LinkRun): Promise<InitOutcome> {
    const { feed, line, memory, can, engine } = this.deps;
    feed.update({ link: 'initializing' });
    const deviceId = feed.snapshot.activeDeviceId;
    const cachedProtocol = memory.adapter(deviceId)?.protocolNumber ?? null;
    const initSeq = ++run.initSeq;
    const result = await run.session.exclusive(send =>
      initVehicle(this.setUpSender(run, send, true), { cachedProtocol }),
    );
    run.check();
    if (!result.ok) {
      if (result.error !== 'no-speed-pid') return 'no-vehicle';
      const message = "vehicle doesn't report speed (PID 0D)";
      feed.update({ link: 'error', error: { code: 'no-speed-pid', message } });
      return 'error';
    }

    const { protocolNumber, capabilities, poll, pinnedEcu, vinReply } = result;
    const known = feed.snapshot.adapter;
    const adapter = known && { ...known, capabilities };
    const vehicle = memory.identifyCar(result.vehicle, protocolNumber);
    run.pinnedEcu = pinnedEcu;
    feed.update({ vehicle, adapter });
    memory.patchAdapter(deviceId, { protocolNumber, ...(adapter && { adapter }) });
    feed.event('initialized', `${result.vehicle.protocol ?? '?'} ${poll.speedCommand}`);
    if (vehicle.vinSource !== 'read') feed.event('vin', vinNote(vehicle, vinReply, protocolNumber));

    run.poller = this.createPoller(run, poll);
    run.poller.start();
    line.hungInSetUp = false;
    feed.update({ link: engine.state === 'ignition-off' ? 'standby' : 'polling', error: null });
    can.attach(run);
    if (vehicle.vinSource !== 'read') {
      retryVin({ feed, memory, engine, run, initSeq, protocolNumber }).catch(error =>
        this.deps.onFailure(run.gen, error),
      );
    }
    return 'polling';
  }

  /**
   * For the dozens of questions of a set-up: an adapter that hangs would let each of them time out, when a new
   * connection wakes most at once.
   */
  private setUpSender(run: LinkRun, send: CommandSender, isVerified = false): CommandSender {
    const { line } = this.deps;
    let isWatched = isVerified;
    return async (command, options) => {
      let answer = await send(command, options);
      // It has only ended what the adapter was at.
      if (answer.status === 'stopped' && command !== '') answer = await send(command, options);
      isWatched ||= isAdapter(answer);
      // One that hangs here every time may only need longer.
      if (!isWatched || line.hungInSetUp || !isSilent(answer)) return answer;
      if (await hangs(send)) {
        line.hungInSetUp = true;
        await this.reopen(run, `no answer to ${command} and ATI`);
      }
      return answer;
    };
  }

  private createPoller(run: LinkRun, poll: PollSettings): ObdPoller {
    const { clock, engine, feed, speed, pollerConfig } = this.deps;
    const config = { ...pollerConfig, ...this.rpmPeriods, ...poll, maxSpeedHz: OBD_SPEED_HZ };
    return new ObdPoller(run.session, clock, engine, config, {
      onSpeed: sample => speed.take(sample),
      onRpm: sample => {
        feed.rpm.emit(sample);
        feed.update({ lastRpm: sample });
      },
      onBattery: batteryV => {
        const { adapter } = feed.snapshot;
        if (adapter) feed.update({ adapter: { ...adapter, batteryV } });
      },
      onNeedsReinit: reason => void this.reinit(run, reason),
      onCarSilent: () => {
        if (run.isBorrowed) return;
        // A lost link takes the adapter's settings along anyway.
        run.session.exclusive(send => hearAgain(send, run.pinnedEcu)).catch(() => {});
      },
      paused: () => speed.canCarriesSpeed(clock.nowUs()),
    });
  }

  private async wakeAndInit(run: LinkRun, frozen: boolean): Promise<InitOutcome> {
    const { feed } = this.deps;
    const moving = frozen || (feed.snapshot.lastSpeed?.raw ?? 0) > 0;
    const poller = run.poller;
    run.poller = null;
    await poller?.stop();
    run.check();

    if (frozen) await this.examineFrozen(run);
    let answered = await warmReset(run.session.send, moving ? 1 : 3);
    run.check();
    if (answered && frozen) this.deps.can.forgiveFreeze();
    if (!answered && frozen) answered = await this.tryFullReset(run);
    if (!answered && moving) {
      await this.reopen(run, `no answer to ATWS ${frozen ? 'after the monitor froze' : 'while moving'}`);
    }
    return this.initAndPoll(run);
  }

  /** Ends this run: a new connection wakes most adapters that hang. */
  private async reopen(run: LinkRun, reason: string): Promise<never> {
    this.deps.feed.event('reopen', reason);
    await run.transport.disconnect().catch(() => {});
    run.check();
    this.deps.onSilent(run.gen, 'adapter silent');
    throw new SessionClosedError();
  }

  /** Whether a frozen adapter comes round by itself is worth knowing for the next one. */
  private async examineFrozen(run: LinkRun): Promise<void> {
    await run.sleep(1000);
    const answer = await run.session.send('ATI', { timeoutMs: 1000 });
    run.check();
    if (answer.status === 'timeout')
      this.deps.feed.event('frozen', 'ATI: no answer 1 s after the silent stop');
    else this.noteFrozenAnswer('ATI answered 1 s after the silent stop', answer.raw);
  }

  private async tryFullReset(run: LinkRun): Promise<boolean> {
    const answer = await run.session.send('ATZ', { timeoutMs: 2000 });
    run.check();
    if (answer.status === 'timeout') {
      this.deps.feed.event('frozen', 'ATZ: no answer either');
      return false;
    }
    this.noteFrozenAnswer('ATZ answered', answer.raw);
    return true;
  }

  private noteFrozenAnswer(what: string, raw: string): void {
    this.deps.feed.event('frozen', `${what}: ${quoteShape(raw)}`, `${what}: ${JSON.stringify(raw.trim())}`);
  }

  private onExchange(run: LinkRun, record: ExchangeRecord): void {
    run.shadow?.onExchange(record);
    if (record.command.startsWith('ATSP')) run.searchesProtocol = record.command === 'ATSP0';
    const reading = interpretPoll(record);
    if (!reading) {
      this.deps.feed.exchanges.emit(record);
      return;
    }
    // A car that was lost under way tells its speed again as soon as its set-up asks for it.
    const sample = run.poller || !this.deps.feed.snapshot.vehicle ? null : speedSample(record, reading);
    if (sample) this.deps.speed.take(sample);
    const { pid, status, bytes, ecu, value } = reading;
    this.deps.feed.exchanges.emit({
      ...record,
      status,
      pollPid: pid,
      pollValue: value,
      ...(bytes && { pollBytes: bytes }),
      ...(ecu !== null && { pollEcu: ecu }),
    });
  }
}

function isSilent({ status, raw }: ExchangeRecord): boolean {
  return status === 'timeout' && raw === '';
}

/** For an adapter that has given no answer: the car may be slow, but not the adapter when it is asked about itself. */
async function hangs(send: CommandSender): Promise<boolean> {
  return isSilent(await send('ATI', { timeoutMs: 1000 }));
}

/** A closed session means that the link itself ended this work. */
export function isOwnDoing(failure: unknown): boolean {
  return failure instanceof SessionClosedError;
}
