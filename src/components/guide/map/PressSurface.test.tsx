// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { PressSurface } from './PressSurface';

// The fake clock goes last, so the test's own map is taken down while it still runs.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

// The surface counts a press as held after 400 ms, which 600 passes and 100 doesn't.
it.each([
  ['held', 600, 1],
  ['only pressed', 100, 0],
])('takes a key that is %s like a finger', (_, forMs, holds) => {
  vi.useFakeTimers();
  const onHold = vi.fn();
  render(<PressSurface label="Map" scale={1} onHold={onHold} />);
  const map = screen.getByRole('button');
  fireEvent.keyDown(map, { key: 'Enter' });
  vi.advanceTimersByTime(forMs);
  fireEvent.keyUp(map, { key: 'Enter' });
  // A timer that outlived the release would fire in this second and spoil the count.
  vi.advanceTimersByTime(1000);
  expect(onHold).toHaveBeenCalledTimes(holds);
});
