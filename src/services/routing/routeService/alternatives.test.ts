import { describe, expect, it } from 'vitest';
import { RouteRig } from '../testing/routeRig';
import { valley } from '../testing/valley';

const { at } = valley;

function path(letters: string) {
  return [...letters].map(letter => at[letter]);
}

function onTheWay() {
  const rig = new RouteRig(valley.bytes);
  rig.show(at.A, { speedMps: 0 });
  rig.routes.start({ ...at.Z, name: 'Z' });
  rig.wait();
  return rig;
}

describe('alternatives', () => {
  it('are whole routes that the driver may pick, and then keeps', () => {
    const rig = onTheWay();
    const { plan: first, alternatives } = rig.snapshot!;
    expect(alternatives).toHaveLength(1);
    const [south] = alternatives!;
    expect(south.deltaS).toBeGreaterThan(10);
    // Its label lies where it runs alone.
    expect(south.labelAt.lat).toBeCloseTo(at.D.lat, 3);

    rig.routes.chooseAlternative(0);
    expect(rig.snapshot).toMatchObject({ planReason: 'alternative', planId: 2 });
    expect(rig.snapshot!.plan).toBe(south.plan);
    expect(rig.snapshot!.alternatives![0].plan).toBe(first);
    expect(rig.snapshot!.alternatives![0].deltaS).toBeCloseTo(-south.deltaS, 6);

    rig.drive(path('AS'));
    rig.show(at.S, { speedMps: 0 });
    rig.routes.addStop({ ...at.T, name: 'T' });
    rig.wait();
    expect(rig.notes).toContainEqual(expect.stringMatching(/^route plan #3 .*; kept to the route's roads$/));
    rig.driveRoute();
    expect(rig.rows.map(({ reason }) => reason)).toEqual(['new', 'alternative', 'stops']);
  });

  it('are taken by driving onto them, and forgotten by driving past', () => {
    const south = onTheWay();
    south.drive(path('ASD'));
    south.drive(path('DE'), { isOver: () => south.rows.length > 1 });
    expect(south.rows.map(({ reason }) => reason)).toEqual(['new', 'alternative']);
    expect(south.snapshot!.guidance!.state).toBe('on');

    const north = onTheWay();
    north.drive(path('ASB'));
    expect(north.snapshot!.alternatives).toBeUndefined();
    expect(north.rows).toHaveLength(1);
  });

  it('are looked for again after 2 km without any', () => {
    const rig = onTheWay();
    const searches = () => rig.notes.filter(note => note.startsWith('route alternatives: ')).length;
    rig.drive(path('ASBC'), { isOver: () => rig.snapshot!.guidance!.alongM > 1900 });
    expect(searches()).toBe(1);
    rig.driveRoute({ isOver: () => rig.snapshot!.guidance!.alongM > 2100 });
    expect(searches()).toBe(2);
  });
});
