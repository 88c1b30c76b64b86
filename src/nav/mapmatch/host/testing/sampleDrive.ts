import { drawnGraph } from '../../../../../maps/graph/drawn';
import { LocalFrame } from '../../../geo/frame';
import { memorySource } from '../../graph/byteSource';
import { TiledRoadGraph } from '../../graph/roadGraph';
import { routeThrough, simulateDrive } from '../../sim/drive';
import { LocalNavigatorHost } from '../localHost';
import type { NavInput } from '../navigatorHost';
import type { AppliedFix } from '../protocol';
import { type NavigatorSnapshot, snapshotOf } from '../snapshot';

export const TOWN = drawnGraph(
  `
  A-------B----C
  |       |    |
  |       |    |
  |       |    |
  D-------E----F
  `,
  { metres: 30 },
);
export const CENTRE = TOWN.at.E;

export const openTown = () => new TiledRoadGraph(memorySource(TOWN.bytes), new LocalFrame(CENTRE));

/** A drive through the town, a minute of it without satellites, half a second at a time. */
export function sampleDrive(): NavInput[][] {
  const roads = openTown();
  const { inputs, truth } = simulateDrive(roads, routeThrough(roads, [...'ABCFED'].map(TOWN.node)), {
    seed: 2,
    satellites: { interference: [{ kind: 'jammed', fromS: 30, toS: 90 }] },
  });
  const batches: NavInput[][] = [];
  for (const input of inputs) {
    const at = Math.floor((input.tUs - truth.startUs) / 500_000);
    batches[at] ??= [];
    batches[at].push(input);
  }
  return batches.filter(batch => batch.length > 0);
}

/** What the navigator in this thread says to each batch. */
export function followHere(batches: NavInput[][]): { fixes: AppliedFix[]; snapshot: NavigatorSnapshot }[] {
  const host = new LocalNavigatorHost();
  host.create({}, 'engine-running');
  host.setRoadGraph({ graph: openTown() });
  let newestUs = 0;
  return batches.map(batch => {
    const fixes: AppliedFix[] = [];
    host.feed(
      batch,
      (...fix) => fixes.push(fix),
      () => {},
    );
    newestUs = Math.max(newestUs, ...batch.map(input => input.tUs));
    return { fixes, snapshot: timeless(structuredClone(snapshotOf(host.nav!, newestUs, false))) };
  });
}

/** How long the matcher took is the one thing that differs from run to run. */
export function timeless(snapshot: NavigatorSnapshot): NavigatorSnapshot {
  const { estimate } = snapshot;
  if (!estimate?.mapMatch) return snapshot;
  return { ...snapshot, estimate: { ...estimate, mapMatch: { ...estimate.mapMatch, updateMs: 0 } } };
}
