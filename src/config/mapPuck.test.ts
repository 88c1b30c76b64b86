import { expect, test } from 'vitest';
import { Colors } from '../theme/palette';
import { argb, dotAnchor, nativePuckStyle } from './mapPuck';

test.each([
  ['#0A84FF', 0xff0a84ff],
  ['#0a84ff80', 0x800a84ff],
  ['rgba(0,0,0,0.9)', 0xe6000000],
  ['RGB( 255, 255, 255 )', 0xffffffff],
  ['rgba(0,0,0,0)', 0],
  ['#FFF', 0xff000000],
  ['white', 0xff000000],
])('%s as a number', (color, number) => {
  expect(argb(color)).toBe(number);
});

test('every colour of the dot is one that the map understands', () => {
  for (const scheme of ['light', 'dark'] as const) {
    const { puck, puckDoubt, puckRing, bg } = Colors[scheme];
    const { dot, doubt, ring, bg: ground, haloR, haloOpacity } = JSON.parse(nativePuckStyle(scheme));
    expect([dot, doubt, ring, ground]).toEqual([puck, puckDoubt, puckRing, bg].map(argb));
    expect([haloR, haloOpacity]).toEqual(scheme === 'dark' ? [23, 0.45] : [0, 0]);
  }
});

const bars = { top: 100, bottom: 100, left: 0, right: 0 };

test.each([
  [{ width: 400, height: 800 }, bars, { x: 0.5, y: 0.725 }],
  [
    { width: 400, height: 800 },
    { ...bars, left: 300, right: 300 },
    { x: 0.75, y: 0.725 },
  ],
  [{ width: 0, height: 0 }, bars, { x: 0.5, y: 0.5 }],
])('in a view of %o with %o the dot stands at %o', (view, insets, anchor) => {
  expect(dotAnchor(view, insets, 0.8)).toEqual(anchor);
});
