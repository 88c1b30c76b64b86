import { haversineM } from '../../nav/geo/geodesy';
import type { PositionShare } from '../../platform/modules/positionShare';
import type { ShownPosition } from '../position/shownPosition';
import { GpsTakeoverPolicy, type TakeoverFix, type TakeoverState } from './gpsTakeover';

/** Takes the phone's GPS and gives it back as the policy says, for one run of sharing. */
export class GpsTakeoverSwitch {
  private readonly policy = new GpsTakeoverPolicy();
  private taken = false;
  private blocked: boolean;

  constructor(
    private readonly native: PositionShare,
    private readonly note: (text: string) => void,
  ) {
    this.blocked = !native.takeGps;
  }

  get state(): TakeoverState {
    return this.blocked ? 'real' : this.policy.state;
  }

  /** `sharing`: the position goes out to the other apps. */
  sync(nowMs: number, position: ShownPosition | null, sharing: boolean): void {
    if (this.blocked) return;
    const { policy } = this;
    const before = policy.state;
    const take = policy.update(nowMs, {
      trust: position?.trust ?? 'NO_FIX',
      sharing,
      fix: position && fixOf(position),
    });
    if (policy.state !== before) this.note(`position share gps ${policy.state}${this.probeText(before)}`);
    if (take === this.taken) return;
    const error = this.native.takeGps!(take);
    if (error === null) this.taken = take;
    else this.block(error);
  }

  /** Leaves the GPS alone from now on. */
  block(message: string): void {
    this.blocked = true;
    this.note(`position share gps failed: ${message}`);
    if (this.taken) this.native.takeGps!(false);
    this.taken = false;
  }

  private probeText(before: TakeoverState): string {
    const { state, spoofedOffM, probeEveryMs } = this.policy;
    if (before !== 'probing' || state !== 'taken' || spoofedOffM === null) return '';
    return `: a fix ${(spoofedOffM / 1000).toFixed(1)} km off, next probe in ${probeEveryMs / 60_000} min`;
  }
}

function fixOf(position: ShownPosition): TakeoverFix | null {
  const { satelliteFix, accuracyM } = position;
  if (!satelliteFix) return null;
  return { at: satelliteFix.timestamp, offM: haversineM(satelliteFix, position), radiusM: accuracyM };
}
