import { wrapAngle } from '../../../geo/angle';
import { hypot } from '../../../geo/portableMath';
import { type FeltFix, velocityOf } from '../feltFix';
import { LedAccount } from './ledAccount';

/** Nobody knows when it began, so new accounts set out so often. */
const EVERY_S = 10;
const FIRST_AFTER_S = 5;
/** The likeliest ones are kept, and the newest ones, which nothing has tested yet. */
const MOST = 10;
const NEW = 3;

const STANDS_AFTER_S = 3;

/** A phone is mounted once it has made so many turns without a slide. */
const MOUNTED_TURNS = 4;
const TURN_RAD = 0.8;
/** The road is straight again by the third fix on it. */
const SETTLED_FIXES = 3;

/** Fixes that are led no faster than so, within one sigma, are not led at all. */
const FREE_MPS = 0.8;
const FREE_SIGMA_MPS = 0.5;

interface Led {
  account: LedAccount;
  /** The phone was mounted well by then. */
  mounted: boolean;
}

/** How the phone went by the time of a fix. */
export interface Going {
  isStraight: boolean;
  turnRads: number;
}

/**
 * Finds out whether something leads the fixes away from the car at a steady speed, however slow. On one straight road it looks like a
 * phone that faces a little aside; but a phone turns with its car, and what leads the fixes away does not.
 */
export class LedAside {
  /** Accounts by which nothing leads the fixes away. */
  private free = [new LedAccount()];
  private led: Led[] = [];
  private last: FeltFix | null = null;
  private nextUs = Number.POSITIVE_INFINITY;

  private slides = 0;
  private turns = 0;
  private turnedRad = 0;
  private straightFixes = 0;

  /** Logarithm of the odds that the fixes are led away. */
  get odds(): number {
    return this.best ? this.best.account.likely - this.freest.likely : 0;
  }

  /** The same as far as it rests on a phone that was mounted before. */
  get sureOdds(): number {
    const sure = this.led.filter(({ mounted }) => mounted).map(({ account }) => account.likely);
    return Math.max(...sure) - this.freest.likely;
  }

  /** Whether it shows that nothing leads them. */
  get areFree(): boolean {
    if (this.led.length === 0) return false;
    const { ledBy, ledSigmaMps } = this.led[0].account;
    return ledSigmaMps <= FREE_SIGMA_MPS && hypot(ledBy.e, ledBy.n) <= FREE_MPS;
  }

  note(fix: FeltFix, going: Going): void {
    const { last } = this;
    this.last = fix;
    const accounts = [...this.free, ...this.led.map(({ account }) => account)];
    if (last) this.wait(accounts, last, fix);
    else this.nextUs = fix.tUs + 1_000_000 * FIRST_AFTER_S;
    const told = velocityOf(fix);
    for (const account of accounts) {
      if (fix.felt.stillForS >= STANDS_AFTER_S) account.stands(told, fix.speedAccMps / 2);
      else if (going.isStraight) account.drives(told, fix, going.turnRads);
    }
    this.watchMount(going.isStraight);
    if (fix.tUs >= this.nextUs) this.setOut(fix.tUs);
  }

  private wait(accounts: readonly LedAccount[], last: FeltFix, { tUs, felt }: FeltFix): void {
    const turnedRad = Math.abs(wrapAngle(felt.turnedRad - last.felt.turnedRad));
    this.turnedRad += turnedRad;
    for (const account of accounts) {
      if (felt.unknownTurnS > last.felt.unknownTurnS) account.loseHeading();
      if (felt.gyroChanges !== last.felt.gyroChanges) account.loseDrift();
      account.wait((tUs - last.tUs) / 1_000_000, turnedRad);
    }
  }

  private watchMount(isStraight: boolean): void {
    this.straightFixes = isStraight ? this.straightFixes + 1 : 0;
    if (this.straightFixes < SETTLED_FIXES) return;
    const { slides } = this.freest;
    if (slides > this.slides) this.turns = 0;
    else if (this.turnedRad > TURN_RAD) this.turns += 1;
    this.slides = slides;
    this.turnedRad = 0;
  }

  private setOut(tUs: number): void {
    this.nextUs = tUs + 1_000_000 * EVERY_S;
    const { freest } = this;
    this.led.push({ account: freest.led(), mounted: this.turns >= MOUNTED_TURNS });
    this.free.push(freest.slid());
    dropLeast(this.led, ({ account }) => account.likely);
    dropLeast(this.free, ({ likely }) => likely);
  }

  private get freest(): LedAccount {
    return this.free.reduce((best, account) => (account.likely > best.likely ? account : best));
  }

  private get best(): Led | null {
    return this.led.reduce<Led | null>(
      (best, led) => (best && best.account.likely >= led.account.likely ? best : led),
      null,
    );
  }
}

function dropLeast<T>(list: T[], likely: (item: T) => number): void {
  if (list.length <= MOST) return;
  const old = list.slice(0, -NEW).map(likely);
  list.splice(old.indexOf(Math.min(...old)), 1);
}
