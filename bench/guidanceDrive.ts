/** One random trip by ear, and what was wrong with it. */
import './platformTwins';
import { cityRoads, openRoads } from './cityRoads';
import { CommonStreets } from './commonStreets';
import { GuidedTrip } from './guidedTrip';
import { answerTasks } from './parallel';
import { HAPPENINGS, randomTrip } from './tripHappenings';
import { type Fault, TripJudge } from './tripJudge';

export interface TripChoice {
  seed: number;
  /** What may happen on the way. */
  among: string[];
}

export interface JudgedTrip {
  faults: Fault[];
  /** What happened, and what the driver heard. */
  notes: { atS: number; kph: number; what: string }[];
}

const STEP_S = 0.5;
const LONGEST_S = 3000;

const roads = cityRoads('Chisinau');
const streets = new CommonStreets(openRoads(roads));

answerTasks(async ({ seed, among }: TripChoice): Promise<JudgedTrip> => {
  const { happenings, ...habits } = randomTrip(seed, among);
  const trip = new GuidedTrip(roads, streets, habits);
  const { phone, car } = trip;
  const judge = new TripJudge(trip);
  const notes: JudgedTrip['notes'] = [];
  const note = (what: string) => notes.push({ atS: phone.atS, kph: Math.round(3.6 * car.speedMps), what });
  let state = '';
  trip.leadTo(trip.house(2500));
  phone.rig.wait(STEP_S);
  while (phone.atS < LONGEST_S && !judge.isOver) {
    while (happenings[0]?.atS <= phone.atS) {
      const { what, how } = happenings.shift()!;
      note(`THE DRIVER ${what}`);
      HAPPENINGS[what].happen(trip, how);
    }
    const word = await trip.pass(STEP_S);
    const found = judge.faults.length;
    judge.look(word, happenings.length > 0);
    const before = state;
    state = stateOf(trip);
    if (state !== before) note(state);
    if (word && word.id !== 'lead-in')
      note(`♪ ${word.id}${word.about ? ` (${awayM(trip, word.about.atM)} m before it)` : ''}`);
    for (const { fault, detail } of judge.faults.slice(found))
      note(`THE DRIVER ${fault.toUpperCase()}: ${detail}`);
  }
  judge.end();
  phone.stopGuiding();
  return { faults: judge.faults, notes };
});

function stateOf({ route, car }: GuidedTrip): string {
  if (!route) return 'no route';
  const { planId, planReason, status, guidance, atStop } = route;
  const at = atStop ? `, at ${atStop.stop.name}` : '';
  return `plan ${planId} (${planReason}): ${guidance?.state ?? status}${at}${car.isOnPlan ? '' : ', the car is elsewhere'}`;
}

function awayM({ car }: GuidedTrip, atM: number): string {
  return car.isOnPlan ? (atM - car.alongM).toFixed() : '?';
}
