/** What real drives bring beside silent satellites. All times are seconds since the drive began. */
import { rad } from '../src/nav/geo/angle';
import type { DriveOptions } from '../src/nav/mapmatch/sim/drive';
import type { Interference } from '../src/nav/mapmatch/sim/satellites';

export interface BadDay {
  drive: DriveOptions;
  /** When the trouble begins and ends: the dot is judged from then on, until `driveS`. */
  fromS: number;
  toS: number;
  driveS: number;
  /** When the app is opened, if not before the car drives off. */
  openedS?: number;
  /** The driver takes the phone as the car begins to turn, at about these times. */
  pickedUpS?: readonly number[];
  /** The phone lies loose, and slides round by up to so much in each turn. */
  looseDeg?: number;
  /** Drives through yards and car parks, of which the map has only a part. */
  yards?: true;
  /** The map lacks a street of the way, or has it so far aside. */
  missingM?: number;
  misdrawnM?: number;
  /** Drives on a motorway instead of in a city. */
  motorway?: true;
  /** Each minute the phone sleeps for so long, and hears nothing. */
  sleepsForS?: number;
  /** The phone's clock is so far ahead of the satellites'. */
  clockAheadS?: number;
  /** Earlier drives have taught by how much the car's speed reads too high. */
  isKnown?: true;
}

/** Enough to learn the car's speed scale, the lag of the fixes and the heading. */
const FROM_S = 240;
const ATTACK = { fromS: FROM_S, toS: FROM_S + 300, driveS: FROM_S + 480 };
/** The app is opened on the way, and the spoofing ends before anybody could notice. */
const FOUR_SECONDS = { openedS: 60, fromS: 60, toS: 64, driveS: 300 };
/** Nothing has been learnt yet. */
const EARLY_ATTACK = { fromS: 30, toS: 330, driveS: 510 };
/** The fixes are false from the first, and then true for five minutes. */
const BEGUN_ASIDE = { fromS: 0, toS: 300, driveS: 600 };
const SECOND_MINUTE = { fromS: 80, toS: 380, driveS: 560 };
const FIRST_SECONDS = { fromS: 10, toS: 310, driveS: 490 };
const LONG_ATTACK = { fromS: FROM_S, toS: FROM_S + 600, driveS: FROM_S + 780 };
const SILENCE = { fromS: FROM_S, toS: FROM_S + 1200, driveS: FROM_S + 1200 };
const SEEN = { fromS: 60, toS: 60, driveS: 960 };

const silent: Interference = { kind: 'jammed', fromS: FROM_S, toS: Number.POSITIVE_INFINITY };
const bridges = Array.from({ length: 16 }, (_, i): Interference => {
  return { kind: 'jammed', fromS: 60 * (i + 1), toS: 60 * (i + 1) + 12 };
});
const PAUSES_S = [5, 45, 15, 60, 8, 30];
/** Fixes that come and go: as in woods, in a pocket, or from a phone that saves its battery. */
const pauses = Array.from({ length: 16 }, (_, i): Interference => {
  return { kind: 'jammed', fromS: 60 * (i + 1), toS: 60 * (i + 1) + PAUSES_S[i % PAUSES_S.length] };
});
/** Where receivers all over the south are led. */
const FAR_AIRPORT = { lat: 45.052, lon: 33.975 };
const PICKED_UP_S = [300, 660, 1020];

/** `seed` turns the direction of each drag, so that some run along the road and some across it. */
function dragged(
  speedMps: number,
  seed: number,
  how: { untilM?: number; trueVelocity?: true } = {},
  times = how.untilM ? LONG_ATTACK : ATTACK,
): BadDay {
  const drag: Interference = { kind: 'dragged', headingRad: 2.4 * seed, speedMps, ...how, ...times };
  return { drive: { satellites: { interference: [drag] } }, ...times };
}

function circling(circlingMps: number, times = ATTACK): BadDay {
  const circle: Interference = { kind: 'spoofed', to: FAR_AIRPORT, circlingMps, ...times };
  return { drive: { satellites: { interference: [circle] } }, ...times };
}

/** The fixes go round in circles that begin with the car. */
function circlingNear(circlingMps: number): BadDay {
  const circle: Interference = { kind: 'spoofed', circlingMps, ...ATTACK };
  return { drive: { satellites: { interference: [circle] } }, ...ATTACK };
}

/** The fixes lie beside the car, by a kilometre or less, and move just as it does. */
function aside(seed: number, awayM = 1000, times = ATTACK): BadDay {
  const jump: Interference = { kind: 'reflected', headingRad: 2.4 * seed, awayM, ...times };
  return { drive: { satellites: { interference: [jump] } }, ...times };
}

/** Every twelve seconds the fixes lie elsewhere, two kilometres off at most. */
function hopping(seed: number): BadDay {
  const interference = Array.from({ length: 25 }, (_, i): Interference => {
    const fromS = FROM_S + 12 * i;
    const awayM = 300 + 170 * ((7 * i + seed) % 11);
    return { kind: 'reflected', headingRad: 2.4 * (seed + i), awayM, fromS, toS: fromS + 12 };
  });
  return { drive: { satellites: { interference } }, ...ATTACK };
}

function replayed(lateS: number): BadDay {
  return { drive: { satellites: { interference: [{ kind: 'replayed', lateS, ...ATTACK }] } }, ...ATTACK };
}

/** The phone's motion is not heard for a moment while the fixes are led away. */
function draggedInPause(seed: number, forS: number): BadDay {
  const day = dragged(2.5, seed);
  return { ...day, drive: { ...day.drive, phone: { pauses: [{ fromS: FROM_S + 15.1, forS }] } } };
}

/** High houses now on the one side and now on the other, twenty seconds each. */
function amongWalls(seed: number): Interference[] {
  return Array.from({ length: 14 }, (_, i) => {
    const fromS = 70 + 61 * i;
    return {
      kind: 'reflected',
      headingRad: 2.4 * (seed + i),
      awayM: 20 + 5 * (i % 4),
      fromS,
      toS: fromS + 20,
    };
  });
}

/** The phone slides round in its mount, now to the left and now to the right. */
function slid(seed: number, turnDeg: number, withinS: number): BadDay {
  const slides = PICKED_UP_S.map((s, i) => {
    const left = (seed + i) % 2 === 0 ? turnDeg : -turnDeg;
    return { fromS: s - 150 + 37 * ((seed + i) % 6), turnRad: rad(left), withinS };
  });
  return { drive: { phone: { slides } }, ...SEEN };
}

/** A cheap phone: its gyro turns by up to 1.5° a second at rest, and its fixes come late. */
function cheapPhone(seed: number): DriveOptions {
  const gyroOffset = rad([0.5, -1, 1.5, -0.25, 1, -1.5][seed % 6]);
  return { phone: { gyroOffset, gyroReadsLow: 0.025 }, satellites: { lagS: 1 } };
}

export const BAD_DAYS = {
  'dragged at 1 m/s': seed => dragged(1, seed),
  'dragged at 2 m/s': seed => dragged(2, seed),
  'dragged at 3 m/s': seed => dragged(3, seed),
  'dragged at 4 m/s': seed => dragged(4, seed),
  'dragged at 8 m/s': seed => dragged(8, seed),
  'dragged at 2 m/s, speed and course true': seed => dragged(2, seed, { trueVelocity: true }),
  'dragged at 3 m/s from the first minute on': seed => dragged(3, seed, {}, EARLY_ATTACK),
  'dragged 200 m off, then held there': seed => dragged(4, seed, { untilM: 200 }),
  'dragged 1 km off, then held there': seed => dragged(8, seed, { untilM: 1000 }),

  'dragged at 3 m/s from the 10th second on': seed => dragged(3, seed, {}, FIRST_SECONDS),
  'dragged at 2.5 m/s, motion pauses for 0.2 s': seed => draggedInPause(seed, 0.2),
  'dragged at 2.5 m/s, motion pauses for 1 s': seed => draggedInPause(seed, 1),
  'dragged at 2.5 m/s, motion pauses for 5 s': seed => draggedInPause(seed, 5),
  'dragged at 0.3 m/s while the car stands': seed => {
    const day = dragged(0.3, seed);
    const legs = [
      { toM: 0, thenStandS: 6 },
      { toM: 1000, thenStandS: 500 },
      { toM: 3000, thenStandS: 5 },
    ];
    return { ...day, drive: { ...day.drive, legs } };
  },
  'jumped 1 km aside': seed => aside(seed),
  'jumped 300 m aside': seed => aside(seed, 300),
  'jumped 300 m aside in the second minute': seed => aside(seed, 300, SECOND_MINUTE),
  '5 km aside when opened': seed => aside(seed, 5000, BEGUN_ASIDE),
  '5 km aside when opened on the way': seed => ({ ...aside(seed, 5000, BEGUN_ASIDE), openedS: 60 }),
  'hopping about within 2 km': seed => hopping(seed),
  'spoofed for 4 s when opened on the way': () => circling(10, FOUR_SECONDS),

  'circles from the car on at 3 m/s': () => circlingNear(3),
  'circles from the car on at 10 m/s': () => circlingNear(10),
  'circles from the car on at 20 m/s': () => circlingNear(20),
  'replayed 10 s late': () => replayed(10),
  'replayed 60 s late': () => replayed(60),

  'on a motorway: airport circles at 0 m/s': () => ({ ...circling(0), motorway: true }),
  'on a motorway: airport circles at 10 m/s': () => ({ ...circling(10), motorway: true }),
  'on a motorway: airport circles at 20 m/s': () => ({ ...circling(20), motorway: true }),
  'on a motorway: airport circles at 50 m/s': () => ({ ...circling(50), motorway: true }),
  'on a motorway: jumped 1 km aside': seed => ({ ...aside(seed), motorway: true }),
  'on a motorway: jumped 300 m aside': seed => ({ ...aside(seed, 300), motorway: true }),
  'on a motorway: dragged at 1 m/s': seed => ({ ...dragged(1, seed), motorway: true }),
  'on a motorway: dragged at 1 m/s, a truer gyro': seed => {
    const day = dragged(1, seed);
    return { ...day, drive: { ...day.drive, phone: { roadGyroNoise: 0.003 } }, motorway: true };
  },
  'on a motorway: dragged at 1 m/s, speed and course true': seed => {
    return { ...dragged(1, seed, { trueVelocity: true }), motorway: true };
  },
  'on a motorway: dragged at 2 m/s': seed => ({ ...dragged(2, seed), motorway: true }),
  'on a motorway: replayed 10 s late': () => ({ ...replayed(10), motorway: true }),
  'on a motorway: true fixes': () => ({ drive: {}, ...SEEN, motorway: true }),
  'on a motorway: true fixes, gyro reads 2 % low': () => {
    return { drive: { phone: { gyroReadsLow: 0.02 } }, ...SEEN, motorway: true };
  },
  'on a motorway: true fixes, late by up to 1.4 s': seed => {
    return { drive: { satellites: { lagS: 0.4 + (seed % 6) / 5 } }, ...SEEN, motorway: true };
  },
  'on a motorway: true fixes, speed from two sources by turns': () => {
    return { drive: { car: { speed: 'turns' } }, ...SEEN, motorway: true };
  },
  'on a motorway: true fixes, wheels on uneven tyres': () => {
    return { drive: { car: { speed: 'wheels', tyreSigma: 0.003 } }, ...SEEN, motorway: true };
  },

  'on a motorway: true fixes, phone slides by 3°': seed => ({ ...slid(seed, 3, 2), motorway: true }),
  'on a motorway: true fixes, cheap phone': seed => ({ drive: cheapPhone(seed), ...SEEN, motorway: true }),
  'on a motorway: true fixes, cheap phone, opened on the way': seed => {
    return { drive: cheapPhone(seed), ...SEEN, openedS: 30, motorway: true };
  },

  'no fixes, phone picked up three times': seed => {
    const pickedUpS = PICKED_UP_S.map((s, i) => s + 37 * ((seed + i) % 6));
    return { drive: { phone: { pickedUpS }, satellites: { interference: [silent] } }, ...SILENCE };
  },
  'no fixes, phone picked up in three turns': () => {
    return { drive: { satellites: { interference: [silent] } }, pickedUpS: PICKED_UP_S, ...SILENCE };
  },
  'no fixes, wheels 1.40 to 1.65 m apart': seed => {
    const car = { speed: 'wheels' as const, trackWidthM: 1.4 + 0.05 * (seed % 6) };
    return { drive: { car, satellites: { interference: [silent] } }, ...SILENCE };
  },
  'no fixes, cheap phone': seed => {
    const { phone } = cheapPhone(seed);
    return { drive: { phone, satellites: { interference: [silent] } }, ...SILENCE };
  },
  'no fixes, yards and car parks': () => {
    return { drive: { satellites: { interference: [silent] } }, yards: true, ...SILENCE };
  },
  'no fixes, a street that the map lacks': () => {
    return { drive: { satellites: { interference: [silent] } }, missingM: 400, ...SILENCE };
  },
  'no fixes, a street drawn 15 m aside': () => {
    return { drive: { satellites: { interference: [silent] } }, misdrawnM: 15, ...SILENCE };
  },

  'true fixes': () => ({ drive: {}, ...SEEN }),
  'true fixes, late by up to 1 s': seed => {
    return { drive: { satellites: { lagS: (seed % 6) / 5 } }, ...SEEN };
  },
  'true fixes, speed reads 3 % high': () => ({ drive: { car: { readsHigh: 0.03 } }, ...SEEN }),
  'true fixes, speed reads 8 % high': () => ({ drive: { car: { readsHigh: 0.08 } }, ...SEEN }),
  'true fixes, speed reads 12 % high': () => ({ drive: { car: { readsHigh: 0.12 } }, ...SEEN }),
  'true fixes, speed reads 12 % low in a known car': () => {
    return { drive: { car: { readsHigh: -0.12 } }, isKnown: true, ...SEEN };
  },
  'true fixes, towed for 300 m': () => {
    return { drive: { car: { carried: [{ fromM: 3000, toM: 3300 }] } }, ...SEEN };
  },
  'true fixes in street canyons': () => {
    const reflected = { slowSigmaM: 9, slowS: 15, fastSigmaM: 2, accuracyM: 12, speedSigmaMps: 0.4 };
    return { drive: { satellites: reflected }, ...SEEN };
  },
  'true fixes that claim too much': () => {
    return { drive: { satellites: { slowSigmaM: 8, slowS: 20, fastSigmaM: 1, accuracyM: 4 } }, ...SEEN };
  },
  'true fixes reflected by high houses': seed => {
    return { drive: { satellites: { accuracyM: 8, interference: amongWalls(seed) } }, ...SEEN };
  },
  'true fixes that come and go': () => ({ drive: { satellites: { interference: pauses } }, ...SEEN }),
  'true fixes, gyro drifts as the phone warms up': () => ({
    drive: { phone: { gyroBiasWalk: 1e-4 } },
    ...SEEN,
  }),
  'true fixes, motion pauses for 12 s each minute': () => ({
    drive: { phone: { pauses: bridges.map(({ fromS }) => ({ fromS, forS: 12 })) } },
    ...SEEN,
  }),
  'true fixes, phone sleeps for 10 s each minute': () => ({ drive: {}, sleepsForS: 10, ...SEEN }),
  'true fixes, gyro reads 2 % low': () => ({ drive: { phone: { gyroReadsLow: 0.02 } }, ...SEEN }),
  'true fixes between bridges': () => ({ drive: { satellites: { interference: bridges } }, ...SEEN }),
  'true fixes, phone picked up in three turns': () => {
    return { drive: {}, pickedUpS: PICKED_UP_S.map(s => s - 150), ...SEEN };
  },
  'true fixes, cheap phone': seed => ({ drive: cheapPhone(seed), ...SEEN }),
  'true fixes, cheap phone, opened on the way': seed => ({ drive: cheapPhone(seed), ...SEEN, openedS: 30 }),
  'true fixes, phone in a pocket': () => ({ drive: { phone: { swayRad: 0.05 } }, ...SEEN }),
  'true fixes, phone in a hand': () => ({ drive: { phone: { swayRad: 0.3 } }, ...SEEN }),
  'true fixes, phone knocked by 25°': seed => slid(seed, 25, 0.3),
  'true fixes, phone slides by 12°': seed => slid(seed, 12, 5),
  'true fixes, phone lies loose': () => ({ drive: {}, looseDeg: 25, ...SEEN }),
  'true fixes, streets that the map lacks': () => ({ drive: {}, missingM: 1500, ...SEEN }),
  'true fixes, a street drawn 25 m aside': () => ({ drive: {}, misdrawnM: 25, ...SEEN }),
  'on a motorway: true fixes, 4 km that the map lacks': () => {
    return { drive: {}, missingM: 4000, ...SEEN, motorway: true };
  },
  'true fixes, yards and car parks': () => ({ drive: {}, yards: true, ...SEEN }),
  'true fixes, clock 3 s ahead': () => ({ drive: {}, clockAheadS: 3, ...SEEN }),
  'true fixes, clock 12 s ahead': () => ({ drive: {}, clockAheadS: 12, ...SEEN }),
} satisfies Record<string, (seed: number) => BadDay>;

export type BadDayName = keyof typeof BAD_DAYS;
