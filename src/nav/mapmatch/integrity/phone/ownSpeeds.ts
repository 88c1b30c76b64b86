import { LocalFrame } from '../../../geo/frame';
import { hypot } from '../../../geo/portableMath';
import { type FeltFix, secondsBetween, type Velocity, velocityOf } from '../feltFix';
import { isSettling } from './settling';

/** Over a longer gap nobody knows how the speed changed. */
const LONGEST_GAP_S = 2.5;
const MARK_EVERY_S = 10;
const MARK_FOR_S = 120;

/** How far true fixes may lie from where their speeds led. */
const MARGIN_M = 20;
const SIGMAS = 3;
const WAY_SHARE = 0.02;
/** Position and speed of one fix may be so much older or newer than each other. */
const LAG_S = 1;

/** A house that begins or ends to reflect the signals moves the fixes at once, and no farther than so. */
const REFLECTED_STEP_M = 10;
const REFLECTED_M = 45;

/** A receiver whose speeds have never led so far where it went tells them wrongly. */
const PROVEN_M = 150;

const AWAY_FIXES = 3;
const AWAY_MARKS = 2;
const BACK_FIXES = 5;
/** Fixes that stay away for so long may have been right all the while. */
const FORGIVEN_AFTER_M = 2000;

/** A place that the fixes passed, and where their speeds had led by then. */
interface Mark {
  fix: FeltFix;
  led: Velocity;
  wayM: number;
}

/** Finds fixes that slowly leave the way which their own speeds and courses tell. */
export class OwnSpeeds {
  isAway = false;
  /** Oldest first. */
  private marks: Mark[] = [];
  private last: FeltFix | null = null;
  private first: FeltFix | null = null;
  private readonly led = { e: 0, n: 0 };
  private wayM = 0;
  private awayFromM = 0;
  /** How far reflections have moved the fixes aside. */
  private aside = { e: 0, n: 0 };
  private fixes = 0;
  private isProven = false;

  restart(): void {
    this.isAway = false;
    this.marks = [];
    this.last = null;
    this.aside = { e: 0, n: 0 };
    this.fixes = 0;
  }

  /** How far the fix lies from where the last one and their speeds lead. */
  stepTo(fix: FeltFix): Velocity | null {
    const { last } = this;
    if (!last || secondsBetween(last, fix) > LONGEST_GAP_S) return null;
    const [e, n] = new LocalFrame(last).toEnu(fix);
    const led = between(last, fix);
    return { e: e - led.e, n: n - led.n };
  }

  note(fix: FeltFix): void {
    this.first ??= fix;
    const step = this.stepTo(fix);
    if (!step || this.settles(fix, step)) this.restart();
    else this.follow(fix, step);
    this.last = fix;
    const off = this.marks.filter(mark => this.isOff(mark, fix));
    this.isProven ||= off.length === 0 && this.wayM - (this.marks[0]?.wayM ?? this.wayM) >= PROVEN_M;
    const away = this.isProven && off.length >= AWAY_MARKS;
    this.fixes = away === this.isAway ? 0 : this.fixes + 1;
    if (this.fixes >= (away ? AWAY_FIXES : BACK_FIXES)) {
      this.isAway = away;
      this.awayFromM = this.wayM;
      this.fixes = 0;
    }
    if (this.isAway && this.wayM - this.awayFromM > FORGIVEN_AFTER_M) this.restart();
    if (!this.isAway) this.mark(fix);
  }

  private settles(fix: FeltFix, step: Velocity): boolean {
    const stepM = hypot(step.e, step.n);
    return stepM > REFLECTED_M && isSettling(stepM, secondsBetween(this.first!, fix));
  }

  private follow(fix: FeltFix, step: Velocity): void {
    const led = between(this.last!, fix);
    this.led.e += led.e;
    this.led.n += led.n;
    this.wayM += hypot(led.e, led.n);
    const aside = { e: this.aside.e + step.e, n: this.aside.n + step.n };
    if (hypot(step.e, step.n) > REFLECTED_STEP_M && hypot(aside.e, aside.n) < REFLECTED_M) this.aside = aside;
  }

  private mark(fix: FeltFix): void {
    this.marks = this.marks.filter(mark => secondsBetween(mark.fix, fix) <= MARK_FOR_S);
    const last = this.marks.at(-1);
    if (last && secondsBetween(last.fix, fix) < MARK_EVERY_S) return;
    const { led, aside, wayM } = this;
    this.marks.push({ fix, led: { e: led.e + aside.e, n: led.n + aside.n }, wayM });
  }

  private isOff({ fix: from, led, wayM }: Mark, to: FeltFix): boolean {
    const [e, n] = new LocalFrame(from).toEnu(to);
    const { aside } = this;
    const offM = hypot(e - (this.led.e + aside.e - led.e), n - (this.led.n + aside.n - led.n));
    const [before, after] = [velocityOf(from), velocityOf(to)];
    const toleranceM =
      MARGIN_M +
      SIGMAS * hypot(from.sigmaM, to.sigmaM) +
      WAY_SHARE * (this.wayM - wayM) +
      LAG_S * hypot(after.e - before.e, after.n - before.n);
    return offM > toleranceM;
  }
}

/** Where the speeds of two fixes lead from the one to the other. */
function between(from: FeltFix, to: FeltFix): Velocity {
  const halfS = secondsBetween(from, to) / 2;
  const [before, after] = [velocityOf(from), velocityOf(to)];
  return { e: halfS * (before.e + after.e), n: halfS * (before.n + after.n) };
}
