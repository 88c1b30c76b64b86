import { expect, it } from 'vitest';
import { cityRoads, openRoads } from '../../../bench/cityRoads';
import { dotOf, replay } from '../../../bench/replay';
import { rad } from '../../nav/geo/angle';
import { destinationAtBearing, haversineM } from '../../nav/geo/geodesy';
import { simulateDrive } from '../../nav/mapmatch/sim/drive';
import { planRoute } from './search/routeSearch';
import { RouteRig } from './testing/routeRig';

const bytes = cityRoads('Chisinau');
const centre = openRoads(bytes).frame.origin;

function fromCentre(bearingDeg: number, distanceM: number) {
  return destinationAtBearing(centre, rad(bearingDeg), distanceM);
}

function plansOf({ rows }: RouteRig) {
  return rows.map(({ reason, status }) => `${reason} ${status}`);
}

it('leads through a city, by a stop, a driver who goes elsewhere first', () => {
  const rig = new RouteRig(bytes);
  const home = fromCentre(70, 3000);
  rig.show(fromCentre(250, 3000), { speedMps: 0 });
  rig.routes.start(home, { stops: [{ ...centre, name: 'shop' }] });
  rig.wait();
  rig.driveRoute({ isOver: () => rig.snapshot!.guidance!.alongM > 1000 });

  const graph = openRoads(bytes);
  const elsewhere = planRoute(graph, graph.frame, rig.snapshot!.guidance!.progressAt, fromCentre(200, 3000));
  if (elsewhere.status !== 'done') throw new Error(elsewhere.reason);
  rig.drive(elsewhere.plan.coordinates, { isOver: () => rig.rows.length > 1 });

  rig.driveRoute({ isOver: () => rig.snapshot!.atStop !== undefined });
  expect(rig.snapshot!.atStop!.stop.name).toBe('shop');
  rig.driveRoute();
  expect(haversineM(rig.snapshot!.guidance!.progressAt, home)).toBeLessThan(100);
  expect(plansOf(rig)).toEqual(['new done', 'off-route done']);
});

it('holds the route while the satellites are jammed, and then spoofed', () => {
  const rig = new RouteRig(bytes);
  rig.show(fromCentre(250, 1500), { speedMps: 0 });
  rig.routes.start(fromCentre(70, 1500));
  rig.wait();
  const { inputs } = simulateDrive(openRoads(bytes), rig.snapshot!.plan!.legs, {
    seed: 4,
    satellites: {
      interference: [
        { kind: 'jammed', fromS: 60, toS: 180 },
        { kind: 'spoofed', to: fromCentre(0, 30_000), fromS: 180, toS: Number.POSITIVE_INFINITY },
      ],
    },
  });
  const states = new Set<string>();
  let second = 0;
  replay(inputs, {
    roads: openRoads(bytes),
    onBatch(tUs, estimate) {
      if (estimate?.mode !== 'dr' || !rig.snapshot || tUs < second * 1e6) return;
      second = Math.floor(tUs / 1e6) + 1;
      rig.wait(1);
      const { headingRad, speedMps, accuracyM, mapMatch } = estimate;
      rig.show(dotOf(estimate), { headingRad, speedMps, accuracyM, mapMatch: mapMatch?.state, source: 'dr' });
      states.add(rig.snapshot?.guidance?.state ?? 'ended');
    },
  });
  expect(plansOf(rig)).toEqual(['new done']);
  expect([...states].slice(0, 2)).toEqual(['on', 'arrived']);
});
