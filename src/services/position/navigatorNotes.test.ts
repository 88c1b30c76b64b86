import { expect, test } from 'vitest';
import type { FixOutcome } from '../../nav/mapmatch/navigator/navRecords';
import type { MapMatchState } from '../../nav/mapmatch/particles/filterOutput';
import type { MapMatchCluster } from '../../nav/mapmatch/particles/output';
import { NavigatorNotes } from './navigatorNotes';

test('the log hears of changes, not of every fix and every position', () => {
  const lines: string[] = [];
  const notes = new NavigatorNotes(text => lines.push(text));
  const judged = (integrity: FixOutcome['integrity'], integrityDetail?: string, errorM?: number) =>
    notes.fixOutcome({ status: 'untrusted', integrity, integrityDetail, errorM }, { hAccM: 5 });
  judged('ok');
  judged('far', 'too far', 300.4);
  judged('far', 'too far', 310);
  judged('untrusted');
  judged('reacquiring');
  judged('ok', 'agrees again', 4);
  judged('untrusted');
  for (const state of ['off', 'init', 'tracking', 'multimodal', 'tracking', 'offroad'] as MapMatchState[]) {
    notes.mapMatch({ state, particles: 500, clusters: [{} as MapMatchCluster] });
  }
  notes.mapMatch(undefined);
  for (const doubtM of [undefined, 400, 600, undefined]) notes.doubt(doubtM);
  expect(lines).toEqual([
    'gnss integrity far: too far (fix ±5 m, 300 m from the dead reckoning)',
    'gnss integrity ok: agrees again (fix ±5 m)',
    'gnss integrity untrusted (fix ±5 m)',
    'mm init (500 particles, 1 hypotheses)',
    'mm tracking (500 particles, 1 hypotheses)',
    'mm offroad (500 particles, 1 hypotheses)',
    'mm off',
    'nav position doubted: Wi-Fi/cell fixes put the car 400 m from the dead reckoning',
    'nav position doubt cleared: a fix agrees with the dead reckoning again',
  ]);
});
