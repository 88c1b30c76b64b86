import { haversineM } from '../../../geo/geodesy';
import { clamp } from '../../../geo/portableMath';
import type { IntegrityConfig } from '../config';
import type { Case, Objection } from '../evidence';
import { type FeltFix, type Velocity, velocityOf } from '../feltFix';
import type { SeenFix } from '../seenFix';
import type { RoadBeside } from './leftRoad';
import { PhoneTrial } from './phoneTrial';
import { WayBack } from './wayBack';

/** How refused fixes came, and where they lie. */
interface RefusedStream {
  /** They began out of the car's reach. */
  jumped: boolean;
  /** Share of them on roads that run their way; null where there is no map. */
  roadShare: number | null;
  /** The same of all of them; null while they are few, too. */
  wholeRoadShare: number | null;
  /** How far the car had driven with the ones before, as long as it told. */
  trustedForM: number;
}

/** What the phone says of the fixes in a car that tells nothing: whether they are false, and when refused ones are true after all. */
export class PhoneWord {
  private readonly trial = new PhoneTrial();
  /** For how long the fixes that were believed have driven on as the phone did. */
  private agreedS = 0;
  /** When the first and the last of them came. */
  private knownUs = Number.POSITIVE_INFINITY;
  private lastUs = Number.NEGATIVE_INFINITY;
  /** When they last turned or stood as it did. */
  private vouchedUs = Number.POSITIVE_INFINITY;
  /** The fixes before the latest jump lay no farther aside than a slow drag may have led them. */
  private isNearJump = false;
  private readonly wayBack = new WayBack();
  /** As the latest fix tells it. */
  private moving: Velocity = { e: 0, n: 0 };
  /** When the first fix was believed. */
  private firstUs = Number.POSITIVE_INFINITY;
  /** Share of the ones before that lay on roads; null where there is no map. */
  private leftRoadShare: number | null = null;

  constructor(private readonly config: IntegrityConfig) {}

  /** How far the car has come, as its fixes tell. */
  get toldM(): number {
    return this.trial.wayM;
  }

  /** For how long refused fixes have driven on as the phone did. */
  get provenS(): number {
    return this.trial.agreedS;
  }

  /** Another stream of fixes begins, or the car speaks for itself. */
  restart(): void {
    this.trial.restart();
  }

  note(fix: FeltFix, road?: RoadBeside | null): void {
    this.trial.note(fix, road);
    this.moving = velocityOf(fix);
    this.wayBack.note(fix.tUs, fix.felt.unfelt);
  }

  /** Whether the fix begins another stream than the ones before. */
  isLeapTo(fix: FeltFix): boolean {
    return this.trial.isLeapTo(fix);
  }

  /** `trustedForM`: how far the car had driven with fixes that were believed. */
  against({ felt, known }: Case, trustedForM: number): Objection | null {
    if (!felt || !this.refutes(known.latestRoadShare ?? null)) return null;
    // Their proof begins anew.
    this.trial.agreedS = 0;
    const objection: Objection = { verdict: 'shape', detail: 'the fixes move otherwise than the phone' };
    // Who was led away after a long true way was there until a moment ago.
    return this.vouches(trustedForM) ? objection : { ...objection, refutesStream: true };
  }

  /** Whether the fixes move otherwise than the phone, of which such a share lie on roads. */
  private refutes(roadShare: number | null): boolean {
    if (roadShare === null) return this.trial.refutes('unknown');
    if (this.isOffRoads(roadShare)) return this.trial.refutes('off roads');
    return this.trial.refutes(this.areOnRoads(roadShare) ? 'on roads' : 'unknown');
  }

  /** Nothing vouches for the fixes that were believed any more. */
  forget(): void {
    this.agreedS = 0;
    this.knownUs = Number.POSITIVE_INFINITY;
  }

  /** Refused fixes are believed from now on. */
  proven(): void {
    this.forget();
    this.wayBack.proven();
  }

  believed(tUs: number): void {
    this.agreedS += this.trial.agreedNowS;
    if (this.trial.vouches || this.vouchedUs > tUs) this.vouchedUs = tUs;
    this.firstUs = Math.min(this.firstUs, tUs);
    this.knownUs = Math.min(this.knownUs, tUs);
    this.lastUs = tUs;
  }

  jumped(from: SeenFix, to: SeenFix, leftRoadShare: number | null): void {
    const { returnedM, returnedMps } = this.config;
    const slippedM = returnedM + (returnedMps * (from.tUs - this.vouchedUs)) / 1_000_000;
    this.isNearJump = haversineM(from, to) <= slippedM;
    this.wayBack.jumped(from, to, { moving: this.moving, sinceUs: this.firstUs });
    this.leftRoadShare = leftRoadShare;
  }

  /** Whether refused fixes have moved like the phone for long enough. */
  proves({ jumped, roadShare, wholeRoadShare, trustedForM }: RefusedStream): boolean {
    const { agreedS, verifyRoadShare, mostAgreedS, agreedScale } = this.config;
    if (!this.trial.agrees(this.areOnRoads(roadShare)) || (roadShare !== null && roadShare < verifyRoadShare))
      return false;
    const isReturn = !jumped || this.isReturn(roadShare !== null, this.areOnRoads(wholeRoadShare));
    const longS = agreedScale * Math.max(this.vouchedForS(trustedForM), this.knownForS);
    return this.trial.agreedS >= (isReturn ? agreedS : clamp(longS, agreedS, mostAgreedS));
  }

  /** Whether phone and car together have vouched long enough for the fixes that were believed. */
  private vouches(trustedForM: number): boolean {
    return this.vouchedForS(trustedForM) >= this.config.vouchedS;
  }

  /**
   * Fixes that drive off with a car were right while it stood, too. False ones stand or circle somewhere, and hardly ever drive on like
   * the phone: they gain nothing by the time.
   */
  private get knownForS(): number {
    const forS = Math.max(0, (this.lastUs - this.knownUs) / 1_000_000);
    return Math.min(forS, this.config.knownScale * this.agreedS);
  }

  private vouchedForS(trustedForM: number): number {
    const { vouchedS, vouchedM } = this.config;
    return this.agreedS + (vouchedS * trustedForM) / vouchedM;
  }

  /** The fixes before the latest jump may have been led aside slowly, so that the ones after it are the true ones that return. */
  private get mayReturn(): boolean {
    const { word } = this.wayBack;
    // Who was found out may lead the next ones aside as slowly, and nobody has felt how he began.
    const mayBeLed = this.knownUs > this.firstUs && this.agreedS < this.config.longAgreedS;
    return word === 'returned' || (this.isNearJump && (word === 'unknown' || mayBeLed));
  }

  /** Where there is a map, false fixes have left the roads and true ones return to them. */
  private isReturn(onRoads: boolean, keepToRoads: boolean): boolean {
    const { mayReturn, leftRoadShare } = this;
    if (leftRoadShare === null) return mayReturn || keepToRoads;
    return this.isOffRoads(leftRoadShare) ? mayReturn || onRoads : mayReturn && onRoads;
  }

  private areOnRoads(roadShare: number | null): boolean {
    return roadShare !== null && roadShare >= this.config.onRoadShare;
  }

  private isOffRoads(roadShare: number | null): boolean {
    return (roadShare ?? 1) <= this.config.offRoadShare;
  }
}
