import type { IntegrityConfig } from './config';

/** How a fix compares with the way that the car has come. */
export interface Echo {
  /** The fix lies where the car came from. */
  inWake: boolean;
  /** It moves as the car did "then", when it passed there, or as it does "now"; null where the two are alike. */
  moves: 'then' | 'now' | null;
}

/**
 * Finds fixes that the receiver hears again after some seconds. They follow the car along the same roads and catch up with it at
 * each light, but turn and brake where it did, not when it does.
 */
export class EchoTest {
  private segment: number | null = null;
  private wasInWake = false;
  /** By so many fixes more the stream moved as the car had done before than as the car did. */
  private late = 0;

  constructor(private readonly config: IntegrityConfig) {}

  get isEcho(): boolean {
    return this.late >= this.config.echoFixes;
  }

  /** The fixes lie behind the car, and nothing has shown yet that they move when it does. */
  get mayBeEcho(): boolean {
    return this.wasInWake && this.late > -this.config.echoFixes;
  }

  /** `echo` is null while nobody knows how the car moves. */
  note(echo: Echo | null, segment: number): void {
    if (segment !== this.segment) {
      this.segment = segment;
      this.wasInWake = false;
      this.late = 0;
    }
    if (!echo) return;
    const { inWake, moves } = echo;
    this.wasInWake ||= inWake;
    const most = 2 * this.config.echoFixes;
    if (moves === 'then') this.late = Math.min(most, this.late + 1);
    if (moves === 'now') this.late = Math.max(-most, this.late - 1);
  }
}
