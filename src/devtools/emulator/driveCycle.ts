import type { EmulatedVehicle } from './emulatedVehicle';

const CYCLE_S = 120;

/**
 * The built-in drive: idle, up to 60 km/h, cruise, stop, stand with the engine off, up to 40 km/h, idle, ignition
 * off. In every second cycle the cruise is 10 km/h faster for a while.
 */
export function cycleAt(seconds: number): EmulatedVehicle {
  const s = seconds % CYCLE_S;
  const on = (rpm: number, speedKph: number) => ({ ignition: true, rpm, speedKph });
  if (s < 10) return on(800, 0);
  if (s < 25) return on(2500, (60 * (s - 10)) / 15);
  if (s < 50) return on(1800, 60 + cruiseBumpKph(seconds) + 3 * Math.sin(s));
  if (s < 60) return on(1000, 60 * (1 - (s - 50) / 10));
  if (s < 75) return on(0, 0);
  if (s < 95) return on(2000, (40 * (s - 75)) / 20);
  if (s < 100) return on(800, 0);
  return { ignition: false, rpm: 0, speedKph: 0 };
}

/** The car stands with the ignition on, so another drive can take over. */
export function isStandingAt(seconds: number): boolean {
  const s = seconds % CYCLE_S;
  return s < 10 || (s >= 60 && s < 75) || (s >= 95 && s < 100);
}

/** The cruise speed of a car that follows a road. */
export function roadCruiseKph(seconds: number): number {
  return 60 + cruiseBumpKph(seconds);
}

function cruiseBumpKph(seconds: number): number {
  if (Math.floor(seconds / CYCLE_S) % 2 === 0) return 0;
  const s = seconds % CYCLE_S;
  return 10 * Math.min(1, Math.max(0, (s - 30) / 4), Math.max(0, (48 - s) / 4));
}
