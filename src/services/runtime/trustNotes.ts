/*
 * Notes a line when the trust differs from the last one noted. A missing position leaves that
 * memory alone, so the same trust after a gap adds nothing.
 */
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import type { ShownPosition } from '../position/shownPosition';
import type { Source } from '../source';

/** Writes down how the satellites' standing changes on the way. */
export function noteTrust(position: Source<ShownPosition | null>, note: (text: string) => void): void {
  let noted: TrustState | null = null;
  position.subscribe(() => {
    const shown = position.getSnapshot();
    if (!shown || shown.trust === noted) return;
    noted = shown.trust;
    note(`gnss trust ${shown.trust} (±${Math.round(shown.accuracyM)} m)`);
  });
}
