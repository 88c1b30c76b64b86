// @vitest-environment happy-dom
import { cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../i18n/strings';
import { fake as car } from '../../platform/modules/carScreen.memory';
import { newDrawingPhone, openScreen, press } from '../testing/drawnScreen';
import { DeveloperScreen } from './DeveloperScreen';

vi.mock('../../theme/pressable');

beforeEach(newDrawingPhone);
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  car.set({ openCarScreen: null });
});

const flip = (name: string) => fireEvent.click(screen.getByRole('switch', { name }));

test('an emulated car shows the app on its screen where there is room for one', async () => {
  const open = vi.fn();
  car.set({ openCarScreen: open });
  await openScreen(DeveloperScreen);
  expect(screen.queryByRole('button', { name: /CarPlay/ })).toBeNull();
  flip(en.showEmulators);
  await press(/CarPlay/);
  await press(/Android Auto/);
  expect(open.mock.calls).toEqual([['carPlay'], ['androidAuto']]);
  cleanup();
  car.set({ openCarScreen: null });
  await openScreen(DeveloperScreen);
  expect(screen.queryByRole('button', { name: /CarPlay/ })).toBeNull();
});
