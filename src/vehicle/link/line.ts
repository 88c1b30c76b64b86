import type { LinkTransport } from '../adapters/linkTransport';
import { Elm327Session, SessionClosedError } from '../elm/session';
import { type Clock, Waits } from '../linkClock';
import type { CanShadow } from '../monitor/shadow';
import type { ObdPoller } from '../obd/poller';

/**
 * One session with the adapter, from its connect until the link is lost or closed, and all that lives on it.
 * Work on a run that has ended stops at its next `check`.
 */
export class LinkRun {
  readonly session: Elm327Session;
  poller: ObdPoller | null = null;
  /** The ECU that polls are addressed to. */
  pinnedEcu: number | null = null;
  /** Counts car initializations: VIN retries of an earlier one stop. */
  initSeq = 0;
  reiniting = false;
  /** The adapter chooses the protocol itself, which can take it long. */
  searchesProtocol = false;

  /** Somebody talks to the adapter by hand: what he sets holds until the next connection. */
  isBorrowed = false;

  shadow: CanShadow | null = null;
  /** A replaced shadow whose monitor still runs. */
  retiredShadow: CanShadow | null = null;
  /** Takes the adapter's text while a survey of the bus runs. */
  surveySink: ((text: string, rxUs: number) => void) | null = null;

  private readonly waits: Waits;

  constructor(
    readonly gen: number,
    readonly transport: LinkTransport,
    clock: Clock,
  ) {
    this.session = new Elm327Session(transport, clock);
    this.waits = new Waits(clock);
  }

  /** Fails when the run has ended. */
  check(): void {
    if (this.session.isClosed) throw new SessionClosedError();
  }

  async sleep(ms: number): Promise<void> {
    await this.waits.sleep(ms);
    this.check();
  }

  /** Completes once the poll in progress has ended. */
  async end(): Promise<void> {
    this.session.close();
    this.waits.end();
    await this.poller?.stop();
  }
}

/** What is open now. */
export class Line {
  /** Grows with every open and close; work for an older generation stops. */
  gen = 0;
  transport: LinkTransport | null = null;
  run: LinkRun | null = null;
  /** The generation that is being reconnected. */
  reconnecting: number | null = null;
  /** Resets to leave out of the next probe: the adapter dropped the link on them. */
  skipResets = 0;
  /** The adapter fell silent while it was set up, and has not got as far as polling since. */
  hungInSetUp = false;
  private ending: Promise<void> = Promise.resolve();

  /** Completes once the run is over, whoever ended it: its last poll must not speak for the next car. */
  endRun(): Promise<void> {
    if (this.run) this.ending = this.run.end();
    this.run = null;
    return this.ending;
  }
}
