import type { TrustState } from '../../nav/mapmatch/integrity/judge';

/**
 * "real": the phone's own GPS serves every app. "taken": they get the shared position from it instead. "probing": given
 * back for a look at real fixes.
 */
export type TakeoverState = 'real' | 'taken' | 'probing';

/** The newest satellite fix beside the shown position. */
export interface TakeoverFix {
  /** Its time, which tells it from others. */
  at: number;
  offM: number;
  /** Radius of the shown position's uncertainty. */
  radiusM: number;
}

export interface TakeoverInput {
  trust: TrustState;
  /** There is a position to give in place of the GPS. */
  sharing: boolean;
  fix: TakeoverFix | null;
}

export const TAKEOVER_PROBE_EVERY_MS = 120_000;
/** Each probe that meets spoofed fixes doubles the wait, up to this. */
export const TAKEOVER_PROBE_EVERY_MAX_MS = 480_000;
export const TAKEOVER_PROBE_MS = 10_000;
/** While the navigator is about to trust the satellites again. */
export const TAKEOVER_PROBE_MAX_MS = 60_000;
/** A fix farther off than both is spoofed. */
export const TAKEOVER_PROBE_FAR_M = 500;
export const TAKEOVER_PROBE_FAR_RADII = 3;
/** A cold receiver needs so long for its first fix. */
export const TAKEOVER_NO_FIX_AFTER_START_MS = 60_000;
export const TAKEOVER_NO_FIX_SILENT_MS = 20_000;
/** After the first silence, which may only have been a tunnel. */
export const TAKEOVER_NO_FIX_FIRST_PROBE_MS = 30_000;
export const TAKEOVER_PROBE_BACK_FIXES = 3;

/** Decides when the other apps need the shared position in place of the phone's GPS. It moves on every new position. */
export class GpsTakeoverPolicy {
  state: TakeoverState = 'real';
  /** How far off the fix was that the last probe found spoofed. */
  spoofedOffM: number | null = null;
  probeEveryMs = TAKEOVER_PROBE_EVERY_MS;

  private sinceMs = 0;
  private waitMs = TAKEOVER_PROBE_EVERY_MS;
  /** The next silence is probed early. */
  private quickProbe = true;
  private startMs: number | null = null;
  private trustedOnce = false;
  private fixAt: number | null = null;
  private fixSeenMs = 0;
  private probeFixAt: number | null = null;
  private probeFixes = 0;

  /** Whether the GPS is to be taken. */
  update(nowMs: number, { trust, sharing, fix }: TakeoverInput): boolean {
    if (this.startMs === null) {
      this.startMs = nowMs;
      this.fixSeenMs = nowMs;
    }
    if (fix && fix.at !== this.fixAt) {
      this.fixAt = fix.at;
      this.fixSeenMs = nowMs;
      if (this.state === 'probing') this.probeFixes++;
    }
    if (trust === 'TRUSTED') {
      this.trustedOnce = true;
      this.quickProbe = true;
      this.state = 'real';
      this.probeEveryMs = TAKEOVER_PROBE_EVERY_MS;
      return false;
    }
    const elapsedMs = nowMs - this.sinceMs;
    if (this.state === 'real') {
      if (sharing && this.isLost(nowMs, trust)) this.takeFromReal(nowMs, trust);
    } else if (this.state === 'taken') {
      if (elapsedMs >= this.waitMs) {
        this.become('probing', nowMs);
        this.probeFixAt = fix?.at ?? null;
        this.probeFixes = 0;
      }
    } else this.judgeProbe(nowMs, elapsedMs, { trust, sharing, fix });
    return this.state === 'taken';
  }

  private takeFromReal(nowMs: number, trust: TrustState): void {
    const isSilence = trust === 'NO_FIX';
    const isQuick = isSilence && this.quickProbe;
    if (isSilence) this.quickProbe = false;
    this.take(
      nowMs,
      isQuick ? Math.min(TAKEOVER_NO_FIX_FIRST_PROBE_MS, this.probeEveryMs) : this.probeEveryMs,
    );
  }

  private judgeProbe(nowMs: number, elapsedMs: number, { trust, sharing, fix }: TakeoverInput): void {
    const isSpoofed = this.isSpoofed(trust, fix);
    const longEnoughMs = trust === 'REACQUIRING' ? TAKEOVER_PROBE_MAX_MS : TAKEOVER_PROBE_MS;
    if (!isSpoofed && elapsedMs < longEnoughMs) return;
    this.spoofedOffM = isSpoofed ? fix!.offM : null;
    this.probeEveryMs = isSpoofed
      ? Math.min(2 * this.probeEveryMs, TAKEOVER_PROBE_EVERY_MAX_MS)
      : TAKEOVER_PROBE_EVERY_MS;
    const isBack =
      !isSpoofed &&
      trust === 'NO_FIX' &&
      this.probeFixes >= TAKEOVER_PROBE_BACK_FIXES &&
      !this.isSilent(nowMs);
    // Without a position to give, taking the GPS would leave the other apps with none at all.
    if (isBack || !sharing) this.become('real', nowMs);
    else this.take(nowMs, this.probeEveryMs);
  }

  private take(nowMs: number, waitMs: number): void {
    this.waitMs = waitMs;
    this.become('taken', nowMs);
  }

  private become(state: TakeoverState, nowMs: number): void {
    this.state = state;
    this.sinceMs = nowMs;
  }

  private isSilent(nowMs: number): boolean {
    return nowMs - this.fixSeenMs >= TAKEOVER_NO_FIX_SILENT_MS;
  }

  private isLost(nowMs: number, trust: TrustState): boolean {
    if (trust !== 'NO_FIX') return true;
    const isWarm = this.trustedOnce || nowMs - this.startMs! >= TAKEOVER_NO_FIX_AFTER_START_MS;
    return isWarm && this.isSilent(nowMs);
  }

  /** The fix from before the probe may be the app's own position, come back through the GPS it had taken. */
  private isSpoofed(trust: TrustState, fix: TakeoverFix | null): boolean {
    if (!fix || fix.at === this.probeFixAt || trust === 'REACQUIRING') return false;
    return fix.offM > Math.max(TAKEOVER_PROBE_FAR_M, TAKEOVER_PROBE_FAR_RADII * fix.radiusM);
  }
}
