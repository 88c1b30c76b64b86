import { Emitter } from '../../platform/emitter';
import { PromptedLine } from '../../platform/modules/promptedLine';
import type { Clock } from '../../vehicle/linkClock';
import { Elm327Emulator } from './adapter';
import type { EmulatorProfile } from './emulatorProfiles';

/** One way over Bluetooth. */
const RADIO_MS = 15;
/** Longer than any answer takes. */
const PATIENCE_MS = 60_000;

/**
 * The emulated adapter at the far end of a radio link, character by character: what is under way arrives whether anybody
 * waits for it or not, and a character that comes while the chip asks the car ends that and is lost.
 */
export class RadioAdapter extends Elm327Emulator {
  private readonly line: PromptedLine;
  private readonly heardUnasked = new Emitter<[text: string, rxUs: number]>();
  /** When the last text each way arrives: text never overtakes text. */
  private arrivesUs = { adapter: 0, phone: 0 };
  private readonly unsaid: string[] = [];
  private typed = '';
  private busy: 'asking' | 'own' | null = null;
  /** Counts commands: the answer to one that was broken off is lost. */
  private runs = 0;

  constructor(clock: Clock, profile: Partial<EmulatorProfile> = {}) {
    super(clock, profile);
    this.line = new PromptedLine({
      nowUs: clock.nowUs,
      after: (ms, run) => {
        let isDue = true;
        void clock.sleep(ms).then(() => isDue && run());
        return () => {
          isDue = false;
        };
      },
      write: async text => void this.carry('adapter', () => this.hear(text)),
      onText: (text, rxUs) => this.heardUnasked.emit(text, rxUs),
    });
    super.onUnsolicited(text => this.say(text));
  }

  /** What it had still to say when the link was lost comes first. */
  override async connect() {
    this.runs++;
    this.busy = null;
    this.typed = '';
    const result = await super.connect();
    for (const text of this.unsaid.splice(0)) this.say(text);
    return result;
  }

  override dropLink(reason?: string): void {
    super.dropLink(reason);
    this.line.drop(reason ?? 'emulated link loss');
  }

  override exchange(command: string, timeoutMs: number) {
    return this.line.transact(command, timeoutMs);
  }

  override async writeRaw(text: string): Promise<void> {
    void this.carry('adapter', () => this.hear(text));
  }

  override onUnsolicited(listener: (text: string, rxUs: number) => void): () => void {
    return this.heardUnasked.on(listener);
  }

  protected say(text: string): void {
    if (!this.connected) this.unsaid.push(text);
    else void this.carry('phone', () => this.line.receive(text));
  }

  /** The phone hears nothing for a while, and then all of it at once. */
  hold(ms: number): void {
    this.arrivesUs.phone = Math.max(this.arrivesUs.phone, this.clock.nowUs() + ms * 1000);
  }

  private async carry(to: 'adapter' | 'phone', arrive: () => void): Promise<void> {
    const nowUs = this.clock.nowUs();
    this.arrivesUs[to] = Math.max(this.arrivesUs[to], nowUs + RADIO_MS * 1000);
    await this.clock.sleep((this.arrivesUs[to] - nowUs) / 1000);
    arrive();
  }

  private hear(text: string): void {
    if (!this.connected) return;
    this.typed += text;
    this.work();
  }

  private work(): void {
    while (this.typed) {
      if (this.busy === 'own') return;
      if (this.busy === 'asking') {
        this.typed = this.typed.slice(1);
        this.busy = null;
        this.runs++;
        if (!this.isFrozen) this.say('STOPPED\r\r>');
        continue;
      }
      const end = this.typed.indexOf('\r');
      if (end < 0) return;
      const command = this.typed.slice(0, end);
      this.typed = this.typed.slice(end + 1);
      void this.run(command);
    }
  }

  private async run(command: string): Promise<void> {
    if (command === 'STM') {
      await super.writeRaw(command);
      return;
    }
    const run = ++this.runs;
    this.busy = /^(ST|AT)/i.test(command) ? 'own' : 'asking';
    const { raw, status } = await super.exchange(command, PATIENCE_MS);
    if (run !== this.runs) return;
    this.busy = null;
    if (status === 'ok') this.say(raw);
    this.work();
  }
}
