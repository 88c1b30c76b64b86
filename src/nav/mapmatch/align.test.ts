import { describe, expect, it } from 'vitest';
import { type AlignPoint, alignHeading } from './align';

/** A track bent like an L, laid on the map with the given turn and shift. */
function fixesOn(theta: number, [tE, tN]: [number, number], count = 8): AlignPoint[] {
  return Array.from({ length: count }, (_, i) => {
    const relE = i < 4 ? 0 : (i - 3) * 50;
    const relN = Math.min(i, 3) * 50;
    return {
      tUs: i * 1e6,
      relE,
      relN,
      worldE: Math.cos(theta) * relE - Math.sin(theta) * relN + tE,
      worldN: Math.sin(theta) * relE + Math.cos(theta) * relN + tN,
      sigma: 10,
    };
  });
}

describe('alignHeading', () => {
  it('finds turn and shift, also when one fix is far off', () => {
    const points = fixesOn(-2.1, [300, -80]);
    points[2].worldE += 400;
    const found = alignHeading(points)!;
    expect(found.theta).toBeCloseTo(-2.1, 9);
    expect([found.tE, found.tN, found.used]).toEqual([expect.closeTo(300), expect.closeTo(-80), 7]);
  });

  it('trusts a heading less when the fixes scatter more than they claim', () => {
    const clean = alignHeading(fixesOn(0.3, [0, 0]))!;
    const scattered = alignHeading(
      fixesOn(0.3, [0, 0]).map((p, i) => ({ ...p, worldE: p.worldE + (i % 2 ? 24 : -24) })),
    )!;
    expect(scattered.thetaSigma).toBeGreaterThan(1.5 * clean.thetaSigma);
  });

  it.each([
    ['two fixes', fixesOn(0, [0, 0]).filter((_, i) => i % 7 === 0)],
    ['fixes within 150 m', fixesOn(0, [0, 0], 3)],
    ['a heading worse than 10°', fixesOn(0, [0, 0]).map(p => ({ ...p, sigma: 100 }))],
  ])('gives nothing from %s', (_, points) => {
    expect(alignHeading(points)).toBeNull();
  });
});
