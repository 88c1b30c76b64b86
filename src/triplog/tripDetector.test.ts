/*
 * Tests the trip detector with short stories instead of call sequences. `play` turns each step
 * into a call on the detector, ticks it once for each second in between, and joins all that the
 * callbacks report into one string. Since that string is compared whole, a report too many, a
 * wrong second or a swapped order fails the test. Both the story and the expected text count in
 * seconds, while the detector works in microseconds.
 */
import { expect, test } from 'vitest';
import type { EngineState } from '../nav/mapmatch/inputs';
import { DEFAULT_TRIP_CONFIG, TripDetector } from './tripDetector';

/** Plays "10 running" and the like, a tick every second, and tells what was reported when. */
function play(story: string): string {
  const told: string[] = [];
  const tell = (what: string, tUs: number) => told.push(`${tUs / 1e6} ${what}`);
  const detector = new TripDetector({
    onStart: (reason, tUs) => tell(`start ${reason}`, tUs),
    onEnd: (reason, tUs) => tell(`end ${reason}`, tUs),
    onState: tell,
  });
  let second = 0;
  for (const step of story.split(', ')) {
    const [time, what, value] = step.split(' ');
    // Jumps the clock without ticks, as when the phone slept. The detector then meets the late
    // time at once, in its next tick or event.
    if (what === 'awake') second = Number(time);
    // Ticks up to the second before the step. The tick of the step's own second comes after its
    // event, if the story goes on: after '100 short-stops' the tick at 100 already uses the new
    // limit.
    while (second < Number(time)) detector.tick(second++ * 1e6);
    const tUs = second * 1e6;
    // Words not named in this chain are passed on as engine states unchecked, so a misspelt step
    // raises no error here. 'end' does nothing but let the ticks run up to its time.
    if (what === 'up' || what === 'down') detector.onLink(what === 'up', tUs);
    else if (what === 'kph') detector.onSpeed(Number(value), tUs);
    else if (what === 'by-hand') detector.manualStart(tUs);
    else if (what === 'stop') detector.manualStop(tUs);
    else if (what === 'short-stops') detector.config = { ...DEFAULT_TRIP_CONFIG, parkedTimeoutUs: 60e6 };
    else if (what !== 'end' && what !== 'awake') detector.onEngine(what as EngineState, tUs);
  }
  return told.join(', ');
}

const BEGIN = '0 armed, 5 recording, 5 start engine';

// The default limits show in the numbers: parked at 10 ends at 310, after 300 s; a link lost at
// 200 ends the trip at 320, after 120 s; lingering from 10 turns idle at 910, after 900 s. A link
// that returns in time, as at 100, starts its count anew. In the sleeping cases the end is still
// dated 310 though first noticed at 30000, whether a tick or an engine event comes first. A trip
// begun by hand outlasts all these limits, and a second start or stop reports nothing.
test.each([
  ['the link comes and goes', '0 up, 1 up, 2 down, 3 down', '0 armed, 2 idle'],
  ['the engine starts a trip', '0 up, 5 engine-running', BEGIN],
  ['one moving sample is no trip', '0 up, 1 kph 9, 2 kph 0, 3 kph 9, 9 end', '0 armed'],
  ['two in a row are', '0 up, 1 kph 9, 2 kph 9', '0 armed, 2 recording, 2 start speed'],
  ['a red light', '0 up, 5 engine-running, 6 kph 9, 9 kph 0, 900 end', BEGIN],
  [
    'an engine that stops at the light',
    '0 up, 5 engine-running, 9 kph 0, 9 engine-off, 200 kph 5, 400 end',
    BEGIN,
  ],
  [
    'parked, then the ignition off: the time runs from the first',
    '0 up, 5 engine-running, 10 kph 0, 10 engine-off, 100 ignition-off, 400 end',
    `${BEGIN}, 310 end ignition-off, 310 lingering`,
  ],
  [
    'parked with the ignition on',
    '0 up, 5 engine-running, 10 kph 0, 10 engine-off, 400 end',
    `${BEGIN}, 310 end parked-timeout, 310 lingering`,
  ],
  [
    'a shorter limit holds at once',
    '0 up, 5 engine-running, 10 kph 0, 10 engine-off, 100 short-stops, 102 end',
    `${BEGIN}, 100 end parked-timeout, 100 lingering`,
  ],
  [
    'the link lost on the road',
    '0 up, 5 engine-running, 6 kph 9, 10 down, 100 up, 200 down, 400 end',
    `${BEGIN}, 320 end link-timeout, 320 lingering`,
  ],
  [
    'the link lost while parked says nothing',
    '0 up, 5 engine-running, 10 ignition-off, 20 down, 400 end',
    `${BEGIN}, 310 end ignition-off, 310 lingering`,
  ],
  [
    'lingering outlasts the link',
    '0 up, 5 engine-running, 10 stop, 20 down, 1000 end',
    `${BEGIN}, 10 end manual, 10 lingering, 910 idle`,
  ],
  [
    'the next drive begins while lingering',
    '0 up, 5 engine-running, 10 stop, 30 engine-running',
    `${BEGIN}, 10 end manual, 10 lingering, 30 recording, 30 start engine`,
  ],
  [
    'stopped by hand on the road, the next sample starts anew',
    '0 up, 5 engine-running, 6 kph 9, 7 kph 9, 8 stop, 9 kph 9',
    `${BEGIN}, 8 end manual, 8 lingering, 9 recording, 9 start speed`,
  ],
  [
    'a phone that sleeps through the end of a trip and wakes up after it',
    '0 up, 5 engine-running, 10 ignition-off, 20 down, 30000 awake, 30001 end',
    `${BEGIN}, 310 end ignition-off, 310 lingering, 30000 idle`,
  ],
  [
    'a phone that is woken by the next drive',
    '0 up, 5 engine-running, 10 ignition-off, 30000 awake, 30000 engine-running',
    `${BEGIN}, 310 end ignition-off, 310 lingering, 30000 armed, 30000 recording, 30000 start engine`,
  ],
  [
    'only the hand ends what the hand began',
    '0 by-hand, 1 ignition-off, 2 kph 0, 3 up, 4 down, 5 by-hand, 5000 stop, 5001 stop',
    '0 recording, 0 start manual, 5000 end manual, 5000 lingering',
  ],
])('%s', (_, story, told) => {
  expect(play(story)).toBe(told);
});
