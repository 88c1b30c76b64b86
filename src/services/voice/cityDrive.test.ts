import { expect, it } from 'vitest';
import { cityRoads, openRoads } from '../../../bench/cityRoads';
import { rad } from '../../nav/geo/angle';
import { destinationAtBearing } from '../../nav/geo/geodesy';
import { type HeardDrive, heardDrive, transcript } from './testing/heardDrive';

const roads = cityRoads('Chisinau');
const centre = openRoads(roads).frame.origin;
const place = (bearingDeg: number, distanceM: number) =>
  destinationAtBearing(centre, rad(bearingDeg), distanceM);

const HOME = place(255, 2700);
const WORK = { ...place(70, 3000), stops: [{ ...centre, key: 'shop' }] };
const ERRANDS = [160, 320, 200, 20, 120, 280].map(bearingDeg => place(bearingDeg, 3300));

/** Metres since the turn before from which on there is time to tell a turn ahead. */
const ROOM_M = 160;
/** Up to so many metres after another turn, a turn may be told only together with that one. */
const AT_ONCE_M = 20;

it('tells every turn of a long drive once ahead and once in time, and every danger once', async () => {
  const drive = await heardDrive(roads, 'en', HOME, [WORK, ...ERRANDS]);
  const faults: string[] = [];
  let turns = 0;
  for (const [trip, { route }] of drive.trips.entries()) {
    const heard = drive.heard.filter(clip => clip.trip === trip);
    for (const [index, { kind, atM }] of route.maneuvers!.entries()) {
      if (kind === 'depart' || kind === 'arrive') continue;
      turns++;
      const sinceM = atM - route.maneuvers![index - 1].atM;
      const told = (maneuver: number, stage: string) =>
        heard.filter(clip => clip.maneuver === maneuver && clip.id.startsWith(stage));
      const ahead = told(index, 'ahead-');
      const now = told(index, 'now-');
      // A stop is told only once more, when it is reached.
      const isAtOnce = sinceM < AT_ONCE_M || kind === 'stop';
      const inTime = now.length === 0 && isAtOnce ? told(index - 1, 'then-') : now;
      const isRight =
        inTime.length === 1 &&
        inTime[0].toM > 0 &&
        ahead.length <= 1 &&
        (ahead.length === 1 || sinceM < ROOM_M);
      if (!isRight) faults.push(`trip ${trip}, ${kind} at ${Math.round(atM)} m`);
    }
    // The driver speeds once, past a camera for this way and one for the other.
    const warnings = heard.filter(({ id }) => /warning|camera/.test(id)).map(({ id }) => id);
    expect(warnings).toEqual(['speed-warning', 'camera-slow-down']);
  }
  expect(faults).toEqual([]);
  expect(turns).toBeGreaterThan(60);
  expect(drive.seconds).toBeGreaterThan(3600);
  await expectTranscript(drive, 'en');
});

it('says the same in Ukrainian', async () => {
  await expectTranscript(await heardDrive(roads, 'uk', HOME, [WORK]), 'uk');
});

/** The way to work, word for word. */
async function expectTranscript({ heard }: HeardDrive, language: string): Promise<void> {
  const toWork = heard.filter(({ trip }) => trip === 0);
  await expect(transcript(toWork)).toMatchFileSnapshot(`testing/cityDrive.${language}.txt`);
}
