import { afterEach, expect, it, vi } from 'vitest';
import { afterWatching } from './listening';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('gives sensors their whole time once a page is shown, however long it was hidden', () => {
  vi.useFakeTimers();
  const page = Object.assign(new EventTarget(), { hidden: false });
  vi.stubGlobal('document', page);
  const show = (isShown: boolean) => {
    page.hidden = !isShown;
    page.dispatchEvent(new Event('visibilitychange'));
  };
  const giveUp = vi.fn();
  afterWatching(1000, giveUp);
  vi.advanceTimersByTime(900);
  show(false);
  vi.advanceTimersByTime(60_000);
  show(true);
  vi.advanceTimersByTime(900);
  expect(giveUp).not.toHaveBeenCalled();
  vi.advanceTimersByTime(200);
  show(true);
  vi.advanceTimersByTime(5000);
  expect(giveUp).toHaveBeenCalledTimes(1);
});
