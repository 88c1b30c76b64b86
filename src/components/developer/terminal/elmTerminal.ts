import { reasonOf } from '../../../platform/errors';
import { observable } from '../../../platform/observable';
import { compact } from '../../../vehicle/elm/replies';
import type { VehicleLinkCore } from '../../../vehicle/link/vehicleLinkCore';
import type { CanSurvey } from '../../../vehicle/monitor/collector';
import { formatSurvey, parseCanIds } from '../../../vehicle/monitor/surveyText';

/** Commands that only ask, and change nothing in the adapter. */
export const QUICK_COMMANDS = ['ATI', 'ATRV', 'ATDPN', 'STI', '0100', '010D', '010C', '0902'];

const LONGEST_LOG = 200;
const TIMEOUT_MS = 2500;
/** The VIN and its like come in several frames. */
const VEHICLE_INFO_TIMEOUT_MS = 5000;
const SURVEY_MS = { everything: 3000, chosen: 10_000 };

export interface TerminalEntry {
  id: number;
  command: string;
  /** How the exchange ended in the link's own word, or "error". */
  status: string;
  lines: string[];
  /** From sending to the answer; 0 after a failure. */
  latencyMs: number;
}

type Outcome = Omit<TerminalEntry, 'id' | 'command'>;

/** A developer's talk with the adapter. For each command it borrows the link's session, whose polls wait meanwhile. */
export class ElmTerminal {
  readonly busy = observable(false);
  /** The newest first. */
  readonly log = observable<readonly TerminalEntry[]>([]);
  private lastId = 0;
  private running: Promise<void> = Promise.resolve();
  /** The adapter whose settings may no longer be the link's. */
  private alteredId: string | null = null;

  constructor(
    private readonly link: Pick<VehicleLinkCore, 'exclusive' | 'monitorCan' | 'connect' | 'getSnapshot'>,
  ) {}

  /** Sends the command as it was typed. */
  run(text: string): void {
    const command = text.trim();
    if (command === '') return;
    const timeoutMs = command.startsWith('09') ? VEHICLE_INFO_TIMEOUT_MS : TIMEOUT_MS;
    this.enter(command, async () => {
      const { status, lines, txUs, rxUs } = await this.link.exclusive(send => {
        if (isSetting(command)) this.alteredId = this.link.getSnapshot().activeDeviceId;
        return send(command, { timeoutMs });
      });
      return { status, lines, latencyMs: (rxUs - txUs) / 1000 };
    });
  }

  surveyAll(): void {
    this.enter('STM all ids', async () =>
      surveyed(await this.link.monitorCan({ ids: null, durationMs: SURVEY_MS.everything })),
    );
  }

  /** Listens to the ids that the text names; the hint is for a text that names none. */
  surveyIds(text: string, hint: string): void {
    const ids = parseCanIds(text);
    this.enter(`STM ${text.trim()}`, async () =>
      ids
        ? surveyed(await this.link.monitorCan({ ids, durationMs: SURVEY_MS.chosen }))
        : { status: 'error', lines: [hint], latencyMs: 0 },
    );
  }

  clear(): void {
    this.log.set([]);
  }

  /**
   * Lets what still runs end. An adapter that was told another protocol or address would give the link no speed for the
   * rest of the drive, and only a new connection sets everything up again.
   */
  async close(): Promise<void> {
    await this.running;
    const { activeDeviceId } = this.link.getSnapshot();
    if (activeDeviceId !== null && activeDeviceId === this.alteredId)
      await this.link.connect(activeDeviceId, { wait: true });
  }

  private enter(command: string, work: () => Promise<Outcome>): void {
    if (this.busy.get()) return;
    this.busy.set(true);
    this.running = work()
      .catch(failed)
      .then(outcome => {
        const entry = { id: ++this.lastId, command, ...outcome };
        this.log.set([entry, ...this.log.get()].slice(0, LONGEST_LOG));
        this.busy.set(false);
      });
  }
}

function isSetting(command: string): boolean {
  const sent = compact(command);
  return /^(AT|ST)/.test(sent) && !QUICK_COMMANDS.includes(sent);
}

function surveyed(survey: CanSurvey): Outcome {
  const status = survey.bufferFull > 0 ? 'buffer-full' : 'ok';
  return { status, lines: formatSurvey(survey), latencyMs: survey.durationMs };
}

function failed(error: unknown): Outcome {
  const message = reasonOf(error);
  return { status: 'error', lines: [`Error: ${message}`], latencyMs: 0 };
}
