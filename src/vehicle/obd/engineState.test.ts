/*
 * Plays a string of evidence to the state machine, one simulated second per word or silent poll,
 * and compares the state changes it reports. Each change is written as second and state, so a case
 * checks the moment as well as the result. A fresh machine serves each case and starts as unknown.
 */
import { expect, test } from 'vitest';
import { EngineStateMachine } from './engineState';

/**
 * Evidence, one word a second: r800 an rpm reading, v50 an OBD speed, c50 a CAN speed, - an unanswered poll,
 * + an answered one, -9 nine unanswered polls. The result lists the changes.
 */
function changesAfter(evidence: string): string {
  const changes: string[] = [];
  const engine = new EngineStateMachine((state, tUs) => changes.push(`${tUs / 1e6}:${state}`));
  let tUs = 0;
  for (const word of evidence.split(' ')) {
    const value = Number(word.slice(1));
    // A bare "-" gives 0 here and counts as one silent poll; "-9" gives nine, each taking a second
    // of its own.
    const silent = word[0] === '-' ? value || 1 : 0;
    for (let i = 0; i < Math.max(1, silent); i++) {
      tUs += 1e6;
      if (silent) engine.onObdResponse(false, tUs);
    }
    if (word === '+') engine.onObdResponse(true, tUs);
    // The digit keeps "reset" from being taken for a reading.
    if (/^r\d/.test(word)) engine.onRpm(value, tUs);
    if (word[0] === 'v') engine.onSpeed(tUs, value);
    if (word[0] === 'c') engine.onSpeed(tUs, value, true);
    if (word === 'reset') engine.reset(tUs);
  }
  return changes.join(' ');
}

// In "v0 r0 -10 -1" silence begins at second 3, so ten full seconds have passed only at 13, with
// the eleventh unanswered poll.
test.each([
  ['two different readings confirm', 'r800 r820', '1:engine-off 2:engine-running'],
  ['a frozen reading does not', 'r800 r800 r800 r800', '1:engine-off'],
  ['a reading that freezes later', 'r800 r820 r820 r820', '1:engine-off 2:engine-running 4:engine-off'],
  ['standing still', 'r800 r820 r0 r300 r0', '1:engine-off 2:engine-running 5:engine-off'],
  ['a weak reading between does not break the count', 'r0 r800 r300 r820', '1:engine-off 4:engine-running'],
  ['a stopped one does', 'r0 r800 r100 r820', '1:engine-off'],
  ['ten silent seconds while standing', 'v0 r0 -10 -1', '2:engine-off 13:ignition-off'],
  ['an answer between', 'r0 -9 + -9', '1:engine-off'],
  ['silence on the road', 'v50 -120 -1', '1:engine-off 12:unknown 122:ignition-off'],
  ['the bus stands still, OBD stays silent', 'r0 -6 c0 -4', '1:engine-off 12:ignition-off'],
  ['OBD stands still', 'r0 -6 v0 -4', '1:engine-off'],
  ['the car rolls off', '-11 v5', '11:ignition-off 12:engine-off'],
  ['a lost link', 'r800 r820 reset reset', '1:engine-off 2:engine-running 3:unknown'],
])('%s', (_, evidence, changes) => {
  expect(changesAfter(evidence)).toBe(changes);
});
