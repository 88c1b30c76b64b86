import { expect, it } from 'vitest';
import { LocalFrame } from '../../../geo/frame';
import type { Push } from '../feltFix';
import { WayBack } from './wayBack';

const frame = new LocalFrame({ lat: 50.45, lon: 30.52 });
const JUMP_S = 300;
/** Eastwards on a motorway. */
const DRIVE = { moving: { e: 30, n: 0 }, sinceUs: 0 };

const fixAt = (atS: number, e: number) => {
  const known = { sigmaM: 4, distanceM: 0, unknownSpeedS: 0, track: null, segment: 1 };
  return { ...frame.toCoordinate(e, 0), tUs: 1e6 * atS, ...known };
};
const push = (atS: number, e: number): Push => ({ tUs: 1e6 * atS, e, n: 0.3 });

/** After five minutes the fixes jump west. */
function jump({ awayM = 300, lastS = JUMP_S - 1, atJump = 0, before = [] as Push[] }) {
  const way = new WayBack();
  way.jumped(fixAt(lastS, awayM), fixAt(JUMP_S, 30), DRIVE);
  for (let s = 0; s < 12; s++) {
    const latest = lastS === JUMP_S - 1 ? push(JUMP_S + s - 9, s === 9 ? atJump : 0) : null;
    way.note(1e6 * (JUMP_S + s), { pushes: before, latest });
  }
  return way;
}

it.each<[string, string, Parameters<typeof jump>[0]]>([
  ['returned', 'as what led them east at 1 m/s ends', { atJump: -1 }],
  ['returned', 'long after they were pushed east', { before: [push(100, 4)] }],
  [
    'leapt',
    'and no velocity changes',
    { atJump: -0.3, before: [push(100, 0.9), push(150, -4), push(250, 2)] },
  ],
  ['leapt', 'much farther than so slow a push leads', { awayM: 5000, atJump: -1 }],
  ['unknown', 'in a gap', { lastS: JUMP_S - 20 }],
])('says "%s" of fixes that jump %s', (word, _, story) => {
  expect(jump(story).word).toBe(word);
});

it('knows those that jump back from where a believed leap had led', () => {
  const way = jump({});
  way.proven();
  way.jumped(fixAt(400, 0), fixAt(401, 340), DRIVE);
  expect(way.word).toBe('returned');
});
