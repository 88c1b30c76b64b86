// @vitest-environment happy-dom
import { act, cleanup } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fake as screens } from '../../platform/screens.memory';
import { newDrawingPhone, openScreen } from '../testing/drawnScreen';
import { MapSetup } from './MapSetup';

vi.mock('../../theme/pressable');
vi.mock('../../config/packStyle', () => ({ useHasUsableMap: () => true }));

beforeEach(newDrawingPhone);
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('makes way for the map, and leaves a screen alone that lies over it', async () => {
  screens.setPlace(1);
  screens.setFocused(false);
  await openScreen(MapSetup);
  expect(screens.calls).toEqual([]);
  act(() => screens.setFocused(true));
  expect(screens.calls).toEqual([['back']]);
});
