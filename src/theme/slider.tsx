import { useRef } from 'react';
import { LevelInput } from '../platform/controls';
import { type LevelRange, nearestStep, stopsBetween } from './levelSteps';
import { usePalette } from './palette';

export interface LevelSliderProps extends LevelRange {
  value: number;
  /** What the slider sets, for screen readers. */
  label?: string;
  /** The value as the screen shows it, for them as well. */
  valueText?: string;
  /** Every reported position, also one that repeats. */
  onValueChange(value: number): void;
  onRelease(value: number): void;
}

/** A slider that moves in whole steps. */
export function LevelSlider({ value, min, max, step, onValueChange, onRelease, ...words }: LevelSliderProps) {
  const { accent } = usePalette();
  const last = useRef(value);
  const range = { min, max, step };
  return (
    <LevelInput
      value={value}
      min={min}
      max={max}
      stops={stopsBetween(range)}
      {...words}
      color={accent}
      onChange={reported => {
        last.current = nearestStep(reported, range);
        onValueChange(last.current);
      }}
      onRelease={() => onRelease(last.current)}
    />
  );
}
