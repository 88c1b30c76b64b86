import type { HomeControls } from './useHome';

/** How many times the back key has something to close on the map, and what closes the first of it. */
export function wayBack({
  tour,
  placing,
  pin,
  setPin,
}: Pick<HomeControls, 'tour' | 'placing' | 'pin' | 'setPin'>): [count: number, back: () => void] {
  const step = tour.progress?.step ?? -1;
  if (step >= 0) return [step + 1, () => (step > 0 ? tour.setStep(step - 1) : tour.close(false))];
  if (placing.step) return [1, placing.stop];
  return [pin ? 1 : 0, () => setPin(null)];
}
