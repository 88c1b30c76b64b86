import { CENTRE, openTown, TOWN } from '../../../nav/mapmatch/host/testing/sampleDrive';
import { type DriveOptions, routeThrough, simulateDrive } from '../../../nav/mapmatch/sim/drive';
import type { SharedRoadGraph } from '../../offline-map/roadGraphFile';
import type { NavigatorServiceDeps } from '../service/deps';
import { type CarRig, createCarRig } from './carRig';

/** A drive through the town's junctions. */
export function drive(junctions: string, options: DriveOptions = {}) {
  const roads = openTown();
  return simulateDrive(roads, routeThrough(roads, [...junctions].map(TOWN.node)), options);
}

/** The roads of the town as the active region, and a switch to another release of them. */
export function townMap() {
  let key = 'town:1';
  let changed = () => {};
  const entry = (): SharedRoadGraph => ({
    key,
    region: 'town',
    graph: openTown(),
    file: { path: '/town', centre: CENTRE },
    close() {},
  });
  const roadGraph: NonNullable<NavigatorServiceDeps['roadGraph']> = {
    current: entry,
    subscribe(listener) {
      changed = listener;
      return () => {};
    },
  };
  return {
    roadGraph,
    install(next: string) {
      key = next;
      changed();
    },
  };
}

/** The car has driven to B and was switched off there. */
export function parkedAtB(options?: Partial<NavigatorServiceDeps>): CarRig {
  const rig = createCarRig(options);
  rig.setEngine('engine-running');
  rig.drive(drive('ABEFCB'));
  rig.setEngine('ignition-off');
  rig.pass(20);
  rig.told();
  return rig;
}
