// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fake as windows } from '../platform/carWindow.memory';
import type { CarHeadUnitProps, CarKind } from '../platform/modules/carScreen';
import { CarStandIn } from '../platform/modules/carStandIn';
import { registerTask, fake as tasks } from '../platform/tasks.memory';
import { valley } from '../services/routing/testing/valley';
import { CarHeadUnit } from './CarHeadUnit';
import { CarRig } from './testing/carScreenRig';

// Without the feedback, which would animate buttons that have gone.
vi.mock('../theme/pressable', async () => ({ PressableFeedback: (await import('react-native')).Pressable }));
vi.mock(import('./CarMap'), () => ({ CarMapRoot: () => <div /> }));

beforeEach(() => tasks.reset());
afterEach(() => {
  cleanup();
  windows.reset();
});

/** Draws what the car's window shows after each thing that the driver does there. */
async function openWindow(rig: CarRig, kind: CarKind = 'androidAuto') {
  const car = new CarStandIn(kind);
  let hasEnded = false;
  const lead = async () => {
    await rig.begin({ native: car });
    hasEnded = true;
  };
  registerTask('ZelCarSession', lead);
  car.addListener('onConnect', lead);
  car.open();
  await act(() => rig.settle());
  const draw = () => <CarHeadUnit {...(tasks.shown.get('CarHeadUnit') as CarHeadUnitProps)} />;
  const { rerender } = render(draw());
  return {
    car,
    hasEnded: () => hasEnded,
    async doing(step: () => void) {
      act(step);
      await act(() => rig.settle());
      rerender(draw());
    },
  };
}

it('searches, leads and ends like a car, until its window closes', async () => {
  const rig = new CarRig();
  const mill = { id: 'search:a1', title: 'Old mill', detail: null, ...valley.at.Z };
  rig.found.mill = [mill];
  const { car, doing, hasEnded } = await openWindow(rig);
  const press = (name: string) => doing(() => void fireEvent.click(screen.getByRole('button', { name })));

  await press('Search');
  const field = screen.getByPlaceholderText('Search addresses and places');
  await doing(() => void fireEvent.change(field, { target: { value: 'mill' } }));
  await press('Old mill');
  await doing(() => rig.drive.wait());
  expect(screen.getByText('Old mill')).toBeTruthy();
  await press('Routes');
  await press('Південна');
  expect(rig.notes).toContain("android auto: alternative 0 picked on the car's screen");
  await press('Stop guidance');
  expect(rig.drive.snapshot).toBeNull();
  await press('Destinations');
  expect(screen.getByText('Old mill')).toBeTruthy();
  await press('Close');

  await doing(() => rig.held.set(valley.at.Z));
  await press('Cancel');
  expect(rig.held.get()).toBeNull();
  await doing(() => rig.hasMap.set(false));
  await press('Close');
  expect(screen.queryByText('No offline map')).toBeNull();

  act(() => windows.opened!.close());
  await rig.settle();
  expect([hasEnded(), car.isConnected(), tasks.shown.size]).toEqual([true, false, 0]);
});

it.each<[kind: CarKind, goal: string]>([
  ['androidAuto', 'Old mill'],
  ['carPlay', 'Café'],
])('names the place that the shown way leads to: %s', async (kind, goal) => {
  const rig = new CarRig(kind === 'carPlay');
  const { doing } = await openWindow(rig, kind);
  const { Z, B } = valley.at;
  await doing(() => {
    rig.drive.routes.start({ ...Z, name: 'Old mill' }, { stops: [{ ...B, name: 'Café', key: 'b' }] });
    rig.drive.wait();
  });
  expect(screen.getAllByText(/^(Old mill|Café)$/).map(({ textContent }) => textContent)).toEqual([goal]);
});
