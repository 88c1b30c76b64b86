import type { FixOutcome, NavigatorStats } from '../../nav/mapmatch/navigator/navRecords';
import type { MapMatchState } from '../../nav/mapmatch/particles/filterOutput';
import type { MapMatchOutput } from '../../nav/mapmatch/particles/output';

/** Tells the trip log how the navigator fares: one line for each change, not for each fix. */
export class NavigatorNotes {
  private integrity = 'ok';
  private mapMatchState: MapMatchState = 'off';
  private doubtM: number | undefined;
  private road = { heading: 0, position: 0 };
  private toldUnsaved = false;

  constructor(private readonly note: (text: string) => void) {}

  /** A new navigator: everything is worth a line again. */
  reset(): void {
    this.integrity = 'ok';
    this.mapMatchState = 'off';
    this.doubtM = undefined;
    this.road = { heading: 0, position: 0 };
    this.toldUnsaved = false;
  }

  fixOutcome({ integrity, integrityDetail, errorM }: FixOutcome, { hAccM }: { hAccM: number }): void {
    if (integrity === undefined || integrity === this.integrity) return;
    const refuses = integrity === 'untrusted' || integrity === 'reacquiring';
    const isQuiet = refuses && integrityDetail === undefined && this.integrity !== 'ok';
    this.integrity = integrity;
    if (isQuiet) return;
    const detail = integrityDetail === undefined ? '' : `: ${integrityDetail}`;
    const distance =
      integrity === 'ok' || errorM === undefined ? '' : `, ${Math.round(errorM)} m from the dead reckoning`;
    this.note(`gnss integrity ${integrity}${detail} (fix ±${Math.round(hAccM)} m${distance})`);
  }

  /** With nothing while the estimate has no map-match output. */
  mapMatch(output: Pick<MapMatchOutput, 'state' | 'particles' | 'clusters'> | undefined): void {
    const state = output?.state ?? 'off';
    if (state === this.mapMatchState || (isOnRoads(state) && isOnRoads(this.mapMatchState))) return;
    this.mapMatchState = state;
    const counts = output ? ` (${output.particles} particles, ${output.clusters.length} hypotheses)` : '';
    this.note(`mm ${state}${counts}`);
  }

  doubt(doubtM: number | undefined): void {
    const before = this.doubtM;
    this.doubtM = doubtM;
    if (before === undefined && doubtM !== undefined) {
      const distance = `${Math.round(doubtM)} m from the dead reckoning`;
      this.note(`nav position doubted: Wi-Fi/cell fixes put the car ${distance}`);
    } else if (before !== undefined && doubtM === undefined) {
      this.note('nav position doubt cleared: a fix agrees with the dead reckoning again');
    }
  }

  unsavedPose(reason: string): void {
    if (!this.toldUnsaved) this.note(`nav parked pose not saved: ${reason}`);
    this.toldUnsaved = true;
  }

  /** At the end of a drive: how often the roads corrected dead reckoning. */
  roadCorrections(stats: Readonly<NavigatorStats>): void {
    const { roadHeadingAccepted, roadHeadingRejected, roadPositionAccepted, roadPositionRejected } = stats;
    const heading = roadHeadingAccepted + roadHeadingRejected;
    const position = roadPositionAccepted + roadPositionRejected;
    if (heading === this.road.heading && position === this.road.position) return;
    this.road = { heading, position };
    this.note(
      `mm loop closed: road heading ${roadHeadingAccepted} (${roadHeadingRejected} refused), ` +
        `road position ${roadPositionAccepted} (${roadPositionRejected} refused)`,
    );
  }
}

const isOnRoads = (state: MapMatchState) => state === 'tracking' || state === 'multimodal';
