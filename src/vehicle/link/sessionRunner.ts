import type { ConnectResult } from '../adapters/linkTransport';
import type { ExchangeRecord } from '../elm/exchange';
import { SessionClosedError } from '../elm/session';
import type { Clock } from '../linkClock';
import type { EngineStateMachine } from '../obd/engineState';
import { hearAgain } from '../obd/pinnedEcu';
import { interpretPoll, ObdPoller, type PollerConfig, type RpmPeriods, speedSample } from '../obd/poller';
import { type AdapterMet, type ProbeOptions, type ProbeResult, probeAdapter } from '../obd/probe';
import { initVehicle, NO_CAPABILITIES, type PollSettings } from '../obd/vehicleInit';
import { adoptProtocol, CarSearch } from './carSearch';
import type { DeviceIdentity, DeviceList } from './devices';
import type { LinkRun } from './line';
import type { AdapterInfo, LinkError } from './linkSnapshot';
import type { LinkMemory } from './memory';
import { type SilentAdapterDeps, setUpSender, wakeAdapter } from './silentAdapter';
import type { SpeedSource } from './speedSource';
import { retryVin, vinNote } from './vinRetries';

/** Ends the detail of a "probe-failed" event after which the link tries again by itself. */
export const RECONNECTING = ', reconnecting';

/** How often the link asks for the speed, whatever else its poller is told. */
export const OBD_SPEED_HZ = 2;

const STANDBY_PROBE_MS = 5000;
/** A car whose engine is just being started is silent only for a moment. */
const FIRST_STANDBY_PROBE_MS = 1000;

const MET_TEXTS: Record<NonNullable<AdapterMet>, string> = {
  monitoring: "still sending the bus's frames: it kept running, only the link was down",
  configured: 'set up as the last session left it: not reset or powered down since',
  defaults: 'at its defaults: reset or powered up since the last session',
};

export interface SessionRunnerDeps extends SilentAdapterDeps {
  clock: Clock;
  memory: LinkMemory;
  devices: DeviceList;
  engine: EngineStateMachine;
  speed: SpeedSource;
  standbyProbeMs?: number;
  pollerConfig?: Partial<PollerConfig>;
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
    const isKnown = remembered?.adapter !== undefined;
    if (!probe.ok) return this.giveUp(run, probe, isKnown, retries);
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
      adoptProtocol(this.deps, remembered?.protocolNumber ?? 0, probe.foundProtocol);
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

  /** `isKnown`: the adapter has worked before. */
  private async giveUp(
    run: LinkRun,
    { failedStep = 'reset', silent = false }: ProbeResult,
    isKnown: boolean,
    retries: ProbeRetries,
  ): Promise<void> {
    const { feed } = this.deps;
    const isRetried = retries === 'all' || (retries === 'likely' && (silent || isKnown));
    feed.event('probe-failed', failedStep + (isRetried ? RECONNECTING : ''));
    const message = `probe failed at ${failedStep}`;
    if (isRetried) throw new ProbeFailedError(message);
    await run.transport.disconnect().catch(() => {});
    run.check();
    const error: LinkError =
      silent && isKnown
        ? { code: 'adapter-silent', message: 'no answer to the reset' }
        : { code: 'not-elm327', message };
    feed.update({ link: 'error', error });
  }

  private async wakeAndInit(run: LinkRun, frozen: boolean): Promise<InitOutcome> {
    const { poller } = run;
    run.poller = null;
    await poller?.stop();
    run.check();
    await wakeAdapter(this.deps, run, frozen);
    return this.initAndPoll(run);
  }

  private async probe(run: LinkRun, protocol: number): Promise<ProbeResult> {
    const { feed, line } = this.deps;
    let sent = '';
    const send = setUpSender(this.deps, run, (command, options) => {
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

  /** Waits for a car to answer; ends when one was initialized. */
  private async standby(run: LinkRun): Promise<void> {
    const { engine, clock, feed, standbyProbeMs = STANDBY_PROBE_MS } = this.deps;
    const search = new CarSearch(this.deps, run);
    // Each unanswered probe counts: without them a parked car would seem to run for ever.
    const noteSilence = () => engine.onObdResponse(false, clock.nowUs());
    const enter = () => {
      noteSilence();
      feed.update({ link: 'standby' });
    };

    enter();
    for (let waitMs = FIRST_STANDBY_PROBE_MS; ; waitMs = standbyProbeMs) {
      await run.sleep(waitMs);
      if (!(await search.isCarThere())) noteSilence();
      else if ((await this.initAndPoll(run)) !== 'no-vehicle') return;
      else enter();
    }
  }

  private async initAndPoll(run: LinkRun): Promise<InitOutcome> {
    const { feed, line, memory, can, engine } = this.deps;
    feed.update({ link: 'initializing' });
    const deviceId = feed.snapshot.activeDeviceId;
    const cachedProtocol = memory.adapter(deviceId)?.protocolNumber ?? null;
    const initSeq = ++run.initSeq;
    const result = await run.session.exclusive(send =>
      initVehicle(setUpSender(this.deps, run, send, true), { cachedProtocol }),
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

/** A closed session means that the link itself ended this work. */
export function isOwnDoing(failure: unknown): boolean {
  return failure instanceof SessionClosedError;
}
