/**
 * Which drives the tables of days are made of. `DAYS="true fixes,airport" SEED=101 DRIVES=20 npm run bench accuracyBadDays`
 * takes the days with such names, or with such words in them, and twenty other drives than usual in each city: nothing was tuned on those.
 */
import { CITIES, type City } from './cityRoads';

const WORDS = process.env.DAYS?.split(',') ?? [''];
const FIRST_SEED = Number(process.env.SEED ?? 1);

export interface ChosenDrive<Day extends string> {
  day: Day;
  city: City;
  seed: number;
}

export function chosenDays<Day extends string>(days: Record<Day, unknown>): Day[] {
  return (Object.keys(days) as Day[]).filter(day =>
    WORDS.some((word: string) => (word in days ? day === word : day.includes(word))),
  );
}

export function drivesPerCity(usually: number): number {
  return Number(process.env.DRIVES ?? usually);
}

export function chosenSeeds(usually: number): number[] {
  return Array.from({ length: drivesPerCity(usually) }, (_, i) => FIRST_SEED + i);
}

export function chosenDrives<Day extends string>(days: readonly Day[], perCity: number): ChosenDrive<Day>[] {
  return days.flatMap(day => CITIES.flatMap(city => chosenSeeds(perCity).map(seed => ({ day, city, seed }))));
}
