import { insideUkraine } from '../../geo/border';
import { haversineM } from '../../geo/geodesy';
import { clamp } from '../../geo/portableMath';
import type { NavFix } from '../inputs';
import { CarriedCar } from './carried';
import { DEFAULT_INTEGRITY_CONFIG, type IntegrityConfig } from './config';
import { type Echo, EchoTest } from './echo';
import type { Felt, FeltFix } from './feltFix';
import { FirstKilometre } from './firstKilometre';
import type { RoadBeside } from './leftRoad';
import { PhoneWord } from './phoneWord';
import { Proof } from './proof';
import { FixQuality } from './quality';
import { combinedSigma, outOfReach, reachM, type SeenFix, type TrackPoint } from './seenFix';
import { type ShapeResult, ShapeTest } from './shape';
import { StandingFixes } from './standing';

export type TrustState = 'TRUSTED' | 'UNTRUSTED' | 'REACQUIRING' | 'NO_FIX';

/** A place where the dead reckoning may have the car, as seen from the fix. */
export interface DrHypothesis {
  distanceM: number;
  sigmaM: number;
}

/** What the car knows of its own motion when a fix comes. */
export interface IntegrityContext {
  /** Metres driven while the car's speed was known. */
  distanceM: number;
  /** Seconds during which the car's speed was unknown. */
  unknownSpeedS: number;
  /** Null while the track is broken. */
  track: TrackPoint | null;
  /** The car's true speed per unit of the one that it tells, by the latest fixes. */
  speedScale?: number;
  /** The same by earlier drives; absent in a new car. */
  knownSpeedScale?: number;
  phone?: Felt;
  /** The dead reckoning's own place comes first. Null while it does not follow the car. */
  hypotheses: readonly DrHypothesis[] | null;
  /** Where the dead reckoning has the car while it can only guess its speed. */
  guess?: DrHypothesis | null;
  /** During distrust: how the fix follows the car's own way. */
  echo?: Echo | null;
  /** The fixes have slowly left the car, by its own motion since a time when they were with it. */
  slip?: { sinceUs: number; slippedM: number; sigmaM: number } | null;
  /** The road beside the fix; null where there is none, and absent when nobody looked. */
  roadBeside?: RoadBeside | null;
  /** The share of the last dozen fixes on roads that run their way; null where there is no map. */
  latestRoadShare?: number | null;
  /** During distrust: the share of the latest fixes on roads that run their way, where there is a map. */
  roadShare?: number | null;
  /** The same share of all fixes since the distrust began. */
  wholeRoadShare?: number | null;
}

export type VerdictWord = 'ok' | 'outside' | 'jump' | 'shape' | 'far' | 'reacquiring' | 'untrusted';

/** What the judge says of a fix, which may be used only on "ok". */
export interface IntegrityVerdict {
  verdict: VerdictWord;
  /** The reason, for the log. */
  detail?: string;
  /** The fixes proved themselves by moving like the car, wherever the dead reckoning thinks it is. */
  verified?: true;
}

/** A time of distrust: after a refused fix ("spoof"), or after a gap that ended far from the dead reckoning. */
interface Episode {
  kind: 'far' | 'spoof';
  sinceUs: number;
  /** The dead reckoning was confirmed by satellites right before. */
  drConfirmed: boolean;
  refusedSegment: number;
  /** Fixes in a row near the dead reckoning. */
  streak: { count: number; sinceUs: number } | null;
  /** How far the fixes had slipped from the car when that was seen. */
  slippedM: number;
  /** The refused segment began out of the car's reach. */
  jumped: boolean;
  /** The dead reckoning began anew from the first fix, with a doubtful heading. */
  doubtful: boolean;
  /** It was left behind by a car that was carried. */
  carried: boolean;
  verify: Proof;
}

/** How a refused stream of fixes lies to the dead reckoning and the roads. */
interface StreamPlace {
  near: boolean;
  awayM: number;
  /** The dead reckoning falls ever farther behind it. */
  leftBehind: boolean;
  wholeRoadShare: number | null;
}

/** Where the car is by another word than that of satellites. */
export type KnownPlace = Omit<SeenFix, 'track' | 'segment'>;

const NO_SEGMENT = -1;

/**
 * Decides fix by fix whether satellite positions may be believed. Where they are jammed and spoofed every day, a
 * fix has to lie where the car can be, and successive fixes have to move as the car does.
 */
export class GnssIntegrity {
  private readonly config: IntegrityConfig;
  private readonly shape: ShapeTest;
  private readonly echoes: EchoTest;
  private readonly phone: PhoneWord;
  private readonly first: FirstKilometre;
  private readonly standing: StandingFixes;
  private readonly quality: FixQuality;
  private readonly carried: CarriedCar;
  /** The latest fix began another stream than the ones before. */
  beganStream = false;
  private segment = 0;
  private lastSeen: SeenFix | null = null;
  private lastTrusted: SeenFix | null = null;
  /** The odometer when such fixes began. */
  private trustedFromM = 0;
  /** Some of them moved like the car for so long that they can't all have lied, though the last ones did. */
  private vouched = false;
  /** The car's place was known before the first fix was believed. */
  private knewPlace = false;
  /** The odometer when refused fixes last proved themselves. */
  private provenAtM = Number.NEGATIVE_INFINITY;
  /** The last trusted fix of an earlier segment, in case the present one turns out to be false. */
  private trustedBefore: SeenFix | null = null;
  /** The filter took the latest accepted fix. */
  private lastOnDr = false;
  private episode: Episode | null = null;
  /** As it was when fixes were last believed. */
  private speedScale = 1;

  constructor(config: Partial<IntegrityConfig> = {}) {
    this.config = { ...DEFAULT_INTEGRITY_CONFIG, ...config };
    this.shape = new ShapeTest(this.config);
    this.phone = new PhoneWord(this.config);
    this.echoes = new EchoTest(this.config);
    this.first = new FirstKilometre(this.config);
    this.standing = new StandingFixes(this.config);
    this.quality = new FixQuality(this.config);
    this.carried = new CarriedCar(this.config);
  }

  /** Time of the last good fix while trusted; absent before the first. */
  get lastTrustedFixUs(): number | undefined {
    return this.quality.lastTrustedFixUs;
  }

  /** The odometer at that fix. */
  get lastTrustedDistanceM(): number | undefined {
    return this.quality.lastTrustedDistanceM;
  }

  /** Whether a time of distrust goes on. */
  get distrusts(): boolean {
    return this.episode !== null;
  }

  /** Whether the refused fixes lay out of the car's reach from the first. */
  get sawJump(): boolean {
    return this.episode?.jumped === true;
  }

  /** Whether the refused fixes had been believed until they slipped away from the car. */
  get sawSlip(): boolean {
    return this.episode?.verify.slipped === true;
  }

  /** The car is carried while its wheels stand, or its adapter hangs at 0 km/h. */
  get sawCarried(): boolean {
    return this.episode?.carried === true;
  }

  /** All fixes that were ever believed have been found to lie. */
  get believesNothing(): boolean {
    return this.episode?.kind === 'spoof' && this.lastTrusted === null && !this.vouched;
  }

  /** Fixes along the way since the first one, as long as nothing but them has vouched for the dead reckoning. */
  get firstWay(): readonly SeenFix[] {
    return this.first.way;
  }

  /** Judges a satellite fix. */
  check(fix: NavFix, context: IntegrityContext): IntegrityVerdict {
    const felt = context.hypotheses ? null : feltFix(fix, context);
    if (!this.episode) this.speedScale = context.speedScale ?? 1;
    const seen = this.see(fix, context, felt);
    if (felt) this.phone.note(felt, context.roadBeside);
    else this.phone.restart();
    if (!this.lastTrusted && context.hypotheses) this.knewPlace = true;
    if (!insideUkraine(fix)) return this.refuse(seen, fix, 'outside', 'outside Ukraine');

    // Only a car that tells its speed is known to stand.
    if (!felt && this.episode) this.onCarried(this.episode, this.carried.isCarriedTo(seen, context.phone));
    const last = this.lastTrusted;
    const { episode } = this;
    // Which of two streams lied is not said yet, so after its jump the new one may prove itself.
    const goesOn = episode?.jumped === true && episode.refusedSegment === seen.segment;
    // A fix right on a sure dead reckoning is no jump: then it was the last trusted one that lied.
    if (!goesOn && last && outOfReach(last, seen, this.config) && !this.nearSureHypothesis(seen, context)) {
      const verdict = this.refuse(seen, fix, 'jump', jumpDetail(last, seen, this.config));
      this.phone.jumped(last, seen, context.latestRoadShare ?? null);
      return verdict;
    }

    if (felt && this.standing.areFalse(seen, felt.felt)) return this.refuseStanding(seen, fix);
    if (felt && this.phone.refutes(context.latestRoadShare ?? null)) return this.refuseUnfelt(seen, fix);
    if (context.slip) {
      const verdict = this.refuse(seen, fix, 'shape', slipDetail(context.slip, seen));
      if (this.episode) this.episode.slippedM = context.slip.slippedM;
      return verdict;
    }

    const shape = this.shape.compare(seen);
    const left = this.episode ? null : this.first.leftBy(seen, fix.courseRad, context.knownSpeedScale);
    const wrong = shape?.passed === false ? shape : left;
    if (wrong) {
      const verdict = this.refuse(seen, fix, 'shape', shapeDetail(wrong));
      if (this.episode && left) this.episode.slippedM = Math.abs(left.movedM - left.drivenM);
      this.withdrawTrust(seen.segment);
      return verdict;
    }
    return this.episode
      ? this.judgeInEpisode(this.episode, seen, fix, context, shape !== null)
      : this.judgeAfterGap(seen, fix, context);
  }

  /** A Wi-Fi or cell fix: it never raises trust. */
  onCoarse(fix: NavFix): void {
    this.quality.note({ tUs: fix.tUs, hAccM: fix.hAccM, usable: false, distanceM: 0 });
  }

  /** Whether the filter took the fix that was just accepted. */
  onUsed(taken: boolean): void {
    this.lastOnDr = taken;
  }

  /**
   * The dead reckoning has gone back to where the car's own instruments have it. Nobody knows since when the fixes lied,
   * so this place stands for the last one that was believed. `vouched` says that it rests on more than the first few fixes.
   */
  onSlipUndone(place: KnownPlace, vouched: boolean): void {
    this.startFrom(place);
    this.phone.forget();
    if (!vouched) this.first.restart();
    // Fixes that slip away so soon after they proved themselves were false before, and the place rests on them.
    const drConfirmed = vouched && place.distanceM - this.provenAtM >= this.config.vouchedM;
    if (this.episode) Object.assign(this.episode, { drConfirmed, doubtful: !drConfirmed });
  }

  /** The driver has said where the car is, whatever the fixes said until now. */
  onPlaced(place: KnownPlace): void {
    this.episode = null;
    this.lastOnDr = false;
    this.knewPlace = true;
    this.trustedFromM = place.distanceM;
    this.first.restart();
    this.startFrom(place);
  }

  private startFrom(place: KnownPlace): void {
    this.lastTrusted = { ...place, track: null, segment: NO_SEGMENT };
    this.trustedBefore = null;
  }

  state(tUs: number): TrustState {
    const { episode, lastSeen } = this;
    if (!episode) {
      this.quality.lapse(tUs);
      return this.quality.trusted ? 'TRUSTED' : 'NO_FIX';
    }
    if (!lastSeen || tUs - lastSeen.tUs > this.config.loseAfterUs) return 'NO_FIX';
    return episode.kind === 'far' || episode.streak ? 'REACQUIRING' : 'UNTRUSTED';
  }

  /** Notes the fix and finds its segment. A late one belongs to the present segment and changes nothing. */
  private see(fix: NavFix, context: IntegrityContext, felt: FeltFix | null): SeenFix {
    const { tUs, lat, lon, hAccM } = fix;
    const { distanceM, unknownSpeedS, track } = context;
    const { segment, lastSeen: previous, config } = this;
    const seen: SeenFix = {
      tUs,
      lat,
      lon,
      sigmaM: (hAccM * 2) / 3,
      distanceM,
      unknownSpeedS,
      track,
      segment,
    };
    this.beganStream = false;
    if (previous && tUs < previous.tUs) return seen;
    // Where the car tells nothing, streams that lie close to each other differ by what their speeds tell.
    const aside = this.episode !== null && felt !== null && this.phone.isLeapTo(felt);
    const jumped = previous !== null && (aside || outOfReach(previous, seen, config));
    // Another stream begins, which has to prove itself anew.
    if (jumped && this.episode) {
      this.episode.verify = new Proof(distanceM, false, this.speedScale, config);
      this.episode.carried = false;
    }
    if (!previous || tUs - previous.tUs > config.continuityUs || jumped) {
      this.segment += 1;
      seen.segment = this.segment;
      this.beganStream = true;
      this.phone.restart();
    }
    this.lastSeen = seen;
    this.carried.note(seen, previous, this.episode === null, context.phone);
    return seen;
  }

  /** The car stands on something that moves, so it is not where it was, and its fixes never slipped away. */
  private onCarried(episode: Episode, isCarried: 'surely' | 'maybe' | 'no'): void {
    if (isCarried === 'no') return;
    this.vouched ||= this.trustedForM >= this.config.vouchedM;
    this.lastTrusted = null;
    this.trustedBefore = null;
    episode.verify.slipped = false;
    episode.jumped = false;
    if (isCarried === 'maybe') return;
    episode.drConfirmed = false;
    episode.carried = this.carried.isFollowed;
  }

  /** Without an episode a fix is believed, unless it ends a gap far from everywhere the car may be. */
  private judgeAfterGap(
    seen: SeenFix,
    fix: NavFix,
    { hypotheses, distanceM }: IntegrityContext,
  ): IntegrityVerdict {
    const last = this.lastTrusted;
    const gap = !last || seen.tUs - last.tUs > this.config.continuityUs;
    if (!gap || !hypotheses || hypotheses.some(h => this.notFar(h, seen))) return this.accept(seen, fix);
    this.episode = {
      kind: 'far',
      sinceUs: seen.tUs,
      drConfirmed: false,
      refusedSegment: NO_SEGMENT,
      streak: null,
      slippedM: 0,
      jumped: false,
      doubtful: false,
      carried: false,
      verify: new Proof(distanceM, false, this.speedScale, this.config),
    };
    this.noteRefused(seen, fix);
    return { verdict: 'far', detail: farDetail(nearestM(hypotheses), last, seen) };
  }

  /** In an episode fixes must come back to the dead reckoning, or move like the car for long enough. */
  private judgeInEpisode(
    episode: Episode,
    seen: SeenFix,
    fix: NavFix,
    context: IntegrityContext,
    shapePassed: boolean,
  ): IntegrityVerdict {
    episode.verify.note(seen, shapePassed);
    this.echoes.note(context.echo ?? null, seen.segment);
    if (this.isBack(episode, seen, context)) {
      episode.streak ??= { count: 0, sinceUs: seen.tUs };
      episode.streak.count += 1;
      const { count, sinceUs } = episode.streak;
      if (count >= this.config.reacquireFixes && seen.tUs - sinceUs >= this.config.reacquireMinUs) {
        const detail = `back on the dead reckoning after ${seconds(seen.tUs - episode.sinceUs)}`;
        // A guess vouches for little, so the next ones may prove themselves soon.
        if (!context.hypotheses) this.phone.forget();
        return this.accept(seen, fix, detail);
      }
    } else {
      episode.streak = null;
    }

    const { roadShare = null } = context;
    const { trustedForM } = this;
    if (!context.hypotheses && this.phone.proves({ jumped: episode.jumped, roadShare, trustedForM })) {
      this.phone.forget();
      return this.acceptProven(seen, fix, `moved like the phone for ${Math.round(this.phone.provenS)} s`);
    }
    const { fromM } = episode.verify.best;
    const movedM = context.distanceM - fromM;
    if (this.isVerified(episode, seen, context, movedM)) {
      const { hypotheses } = context;
      const where = hypotheses ? `, ${distance(nearestM(hypotheses))} from the dead reckoning` : '';
      this.trustedFromM = fromM;
      return this.acceptProven(seen, fix, `moved like the car for ${distance(movedM)}${where}`);
    }
    this.noteRefused(seen, fix);
    if (episode.streak) return { verdict: 'reacquiring' };
    return { verdict: episode.kind === 'spoof' ? 'untrusted' : 'far' };
  }

  /** The stream of fixes that was refused needs a surer hypothesis to come back to than a new one. */
  private isBack(episode: Episode, seen: SeenFix, context: IntegrityContext): boolean {
    if (this.echoes.isEcho) return false;
    const isSpoof = episode.kind === 'spoof';
    if (!isSpoof || seen.segment !== episode.refusedSegment) {
      const { hypotheses, guess } = context;
      return hypotheses?.some(h => this.isNear(h, seen)) ?? (!isSpoof || !guess || this.isNear(guess, seen));
    }
    const { slipped } = episode.verify;
    if (!slipped) return this.nearSureHypothesis(seen, context);
    const { slipBackSigmas, slipBackShare } = this.config;
    // While the heading is in doubt the roads hold many places possible, and the fixes pass one by chance.
    const hypotheses = episode.doubtful ? (context.hypotheses?.slice(0, 1) ?? null) : context.hypotheses;
    // Reflections end; a spoofer does not lead the car back.
    const returned = hypotheses?.some(
      h => h.distanceM < (1 - slipBackShare) * episode.slippedM && this.isNear(h, seen, slipBackSigmas),
    );
    return returned || this.nearSureHypothesis(seen, { hypotheses }, slipBackSigmas);
  }

  private isVerified(
    episode: Episode,
    seen: SeenFix,
    { hypotheses, roadShare = null, wholeRoadShare: allRoadShare = null }: IntegrityContext,
    movedM: number,
  ): boolean {
    const { verifyTests, verifyRoadShare } = this.config;
    const { isEcho, mayBeEcho } = this.echoes;
    if (isEcho) return false;
    const awayM = hypotheses ? nearestM(hypotheses) : 0;
    const { best } = episode.verify;
    const leftBehind = best.leavesBehind(awayM, movedM) && !mayBeEcho;
    // Where the car came from there is a road, whoever speaks of it.
    const wholeRoadShare = mayBeEcho ? null : allRoadShare;
    if (roadShare !== null && roadShare < verifyRoadShare) return false;
    if (best.tests < verifyTests) return false;
    const near = episode.kind === 'far' || !hypotheses || hypotheses.some(h => this.notFar(h, seen));
    return movedM >= this.wayToProve(episode, { near, awayM, leftBehind, wholeRoadShare });
  }

  private wayToProve(
    { drConfirmed, doubtful, jumped, verify }: Episode,
    { near, awayM, leftBehind, wholeRoadShare }: StreamPlace,
  ): number {
    const { verifyM, verifyConfirmedM, verifySlippedM, verifySlippedRoadShare, vouchedM, jumpScale } =
      this.config;
    // Where nothing but false fixes may have vouched for the dead reckoning, its word delays true ones and no more.
    if (doubtful && verify.slipped) return verifyConfirmedM;
    // The app may have been opened while the first few fixes were false.
    if (jumped && !verify.slipped && !this.knewPlace && this.trustedForM < verifyM) return verifyM;
    if (!drConfirmed) return near ? verifyM : vouchedM;
    if (wholeRoadShare !== null && wholeRoadShare >= verifySlippedRoadShare) return verifyConfirmedM;
    if (verify.slipped) return verifySlippedM;
    if (!jumped || leftBehind || this.trustedForM < vouchedM) return verifyConfirmedM;
    return clamp(Math.max(this.trustedForM, jumpScale * awayM), verifyConfirmedM, verifySlippedM);
  }

  /** How far the car has come, as its fixes tell, while it told nothing itself. */
  get toldM(): number {
    return this.phone.toldM;
  }

  /** How far the car has driven with the fixes that were believed last. */
  private get trustedForM(): number {
    return this.lastTrusted ? this.lastTrusted.distanceM - this.trustedFromM : 0;
  }

  /** These fixes are true wherever the ones before them were. */
  private acceptProven(seen: SeenFix, fix: NavFix, detail: string): IntegrityVerdict {
    this.first.end();
    this.provenAtM = seen.distanceM;
    return { ...this.accept(seen, fix, detail), verified: true };
  }

  private accept(seen: SeenFix, fix: NavFix, detail?: string): IntegrityVerdict {
    if (this.episode) {
      this.episode = null;
      this.quality.trust();
    }
    if (this.lastTrusted && this.lastTrusted.segment !== seen.segment) this.trustedBefore = this.lastTrusted;
    if (!this.lastTrusted) {
      this.trustedFromM = seen.distanceM;
      if (!this.vouched) this.first.restart();
    }
    this.lastTrusted = seen;
    this.phone.believed(seen.tUs);
    this.first.note(seen);
    this.lastOnDr = false;
    this.quality.note({ tUs: fix.tUs, hAccM: fix.hAccM, usable: true, distanceM: seen.distanceM });
    return detail === undefined ? { verdict: 'ok' } : { verdict: 'ok', detail };
  }

  private refuse(seen: SeenFix, fix: NavFix, verdict: VerdictWord, detail: string): IntegrityVerdict {
    const { episode } = this;
    const jumped =
      verdict === 'jump' || (episode?.jumped === true && episode.refusedSegment === seen.segment);
    const slipped = this.lastTrusted?.segment === seen.segment || episode?.verify.slipped === true;
    const verify = new Proof(seen.distanceM, slipped, this.speedScale, this.config);
    if (episode?.kind === 'spoof') {
      Object.assign(episode, { refusedSegment: seen.segment, streak: null, jumped, verify });
    } else {
      this.episode = {
        kind: 'spoof',
        sinceUs: episode?.sinceUs ?? seen.tUs,
        drConfirmed: !episode && this.lastOnDr,
        refusedSegment: seen.segment,
        streak: null,
        slippedM: 0,
        jumped,
        doubtful: false,
        carried: false,
        verify,
      };
    }
    this.noteRefused(seen, fix);
    return { verdict, detail };
  }

  /** Once they go on, they may have been true after all. */
  private refuseStanding(seen: SeenFix, fix: NavFix): IntegrityVerdict {
    const verdict = this.refuse(seen, fix, 'shape', 'the fixes stand while the phone is driven');
    this.withdrawTrust(seen.segment);
    if (this.episode) this.episode.refusedSegment = NO_SEGMENT;
    return verdict;
  }

  /** Who was led away after a long true way was there until a moment ago. */
  private refuseUnfelt(seen: SeenFix, fix: NavFix): IntegrityVerdict {
    const verdict = this.refuse(seen, fix, 'shape', 'the fixes move otherwise than the phone');
    this.phone.refuted();
    if (!this.phone.vouches(this.trustedForM)) this.withdrawTrust(seen.segment);
    return verdict;
  }

  /** The fixes of this segment did not move like the car, so the ones accepted before were false too. */
  private withdrawTrust(segment: number): void {
    if (this.lastTrusted?.segment !== segment) return;
    this.vouched ||= this.trustedForM >= this.config.vouchedM;
    this.lastTrusted = this.trustedBefore;
    this.trustedBefore = null;
    this.phone.forget();
    this.lastOnDr = false;
  }

  private noteRefused({ distanceM }: SeenFix, { tUs, hAccM }: NavFix): void {
    this.quality.note({ tUs, hAccM, usable: false, distanceM });
  }

  private nearSureHypothesis(
    seen: SeenFix,
    { hypotheses }: Pick<IntegrityContext, 'hypotheses'>,
    sigmas = this.config.reacquireSigmas,
  ): boolean {
    const { reacquireSegmentSigmaM } = this.config;
    return hypotheses?.some(h => h.sigmaM <= reacquireSegmentSigmaM && this.isNear(h, seen, sigmas)) ?? false;
  }

  private isNear(h: DrHypothesis, seen: SeenFix, sigmas = this.config.reacquireSigmas): boolean {
    return (
      h.distanceM <= Math.max(sigmas * combinedSigma(h.sigmaM, seen.sigmaM), this.config.reacquireFloorM)
    );
  }

  private notFar(h: DrHypothesis, seen: SeenFix): boolean {
    const { farSigmas, farFloorM } = this.config;
    return h.distanceM <= Math.max(farSigmas * combinedSigma(h.sigmaM, seen.sigmaM), farFloorM);
  }
}

const DEFAULT_SPEED_ACC_MPS = 0.5;

function feltFix(fix: NavFix, { phone: felt }: IntegrityContext): FeltFix | null {
  const { tUs, lat, lon, hAccM, speedMps = 0, speedAccMps = DEFAULT_SPEED_ACC_MPS, courseRad } = fix;
  return felt ? { tUs, lat, lon, sigmaM: (hAccM * 2) / 3, speedMps, speedAccMps, courseRad, felt } : null;
}

function nearestM(hypotheses: readonly DrHypothesis[]): number {
  return Math.min(...hypotheses.map(h => h.distanceM));
}

function jumpDetail(last: SeenFix, seen: SeenFix, config: IntegrityConfig): string {
  const away = distance(haversineM(last, seen));
  const reach = distance(reachM(last, seen, config));
  return `${away} from the last trusted fix ${seconds(seen.tUs - last.tUs)} before, the car could reach ${reach}`;
}

function shapeDetail({ movedM, drivenM, toleranceM }: ShapeResult): string {
  return `the fixes moved ${distance(movedM)} while the car drove ${distance(drivenM)} (±${distance(toleranceM)})`;
}

function slipDetail(
  { sinceUs, slippedM, sigmaM }: NonNullable<IntegrityContext['slip']>,
  seen: SeenFix,
): string {
  const within = seconds(seen.tUs - sinceUs);
  return `the fixes left the car's own way by ${distance(slippedM)} (sigma ${distance(sigmaM)}) within ${within}`;
}

function farDetail(awayM: number, last: SeenFix | null, seen: SeenFix): string {
  const since = last ? `${seconds(seen.tUs - last.tUs)} without a trusted fix` : 'the start';
  return `${distance(awayM)} from the dead reckoning after ${since}`;
}

function distance(metres: number): string {
  return metres >= 1000 ? `${(metres / 1000).toFixed(1)} km` : `${Math.round(metres)} m`;
}

function seconds(us: number): string {
  return `${Math.round(us / 1_000_000)} s`;
}
