/** A trip without an adapter on which the car waits right before each turn. */
import './platformTwins';
import { cityRoads, openRoads } from './cityRoads';
import { CommonStreets } from './commonStreets';
import { GuidedTrip } from './guidedTrip';
import { BRAKE_MPS2 } from './ledCar';
import { answerTasks } from './parallel';

export interface CornerTask {
  seed: number;
  /** Satellites let the standing car wander by so much. */
  driftM: number;
}

export interface Wait {
  /** For so long the screen showed the turn behind this one. */
  shownS: number;
  /** The voice told it. */
  isTold: boolean;
}

const STEP_S = 0.5;
const LONGEST_S = 2400;
const WAIT_S = 45;
const BEFORE_TURN_M = 10;
const ROOM_M = 60;

const roads = cityRoads('Chisinau');
const streets = new CommonStreets(openRoads(roads));

answerTasks(async ({ seed, driftM }: CornerTask): Promise<Wait[]> => {
  const drift = { offM: driftM, withinS: 40 };
  const trip = new GuidedTrip(roads, streets, { seed, source: 'gnss', haltS: 0, drift });
  const { phone, car } = trip;
  const waits = new Map<number, Wait>();
  trip.leadTo(trip.house(2500));
  phone.rig.wait(STEP_S);
  const { planId, maneuvers = [] } = trip.route!;
  const turns = maneuvers.flatMap(({ kind, atM }, i) => {
    const hasRoom = i > 0 && atM - maneuvers[i - 1].atM > ROOM_M;
    return hasRoom && (kind === 'left' || kind === 'right') ? [{ index: i, atM }] : [];
  });
  while (phone.atS < LONGEST_S && trip.route?.planId === planId && trip.route.guidance?.state !== 'arrived') {
    const word = await trip.pass(STEP_S);
    const toStopM = car.speedMps ** 2 / (2 * BRAKE_MPS2) + BEFORE_TURN_M;
    const turn = turns.find(({ atM }) => atM > car.alongM && atM - car.alongM < toStopM);
    if (!turn) continue;
    if (!waits.has(turn.index)) {
      waits.set(turn.index, { shownS: 0, isTold: false });
      car.stand(WAIT_S);
    }
    if (phone.atS >= car.standsUntilS || trip.route!.guidance!.nextIndex <= turn.index) continue;
    const wait = waits.get(turn.index)!;
    wait.shownS += STEP_S;
    wait.isTold ||= word !== undefined && /^(now|ahead)/.test(word.id);
  }
  phone.stopGuiding();
  return [...waits.values()];
});
