/*
 * Feeds hand-made steps to a chunker and checks where chunks end, what variance they carry and how
 * the flags of their steps combine.
 */
import { describe, expect, it } from 'vitest';
import { OdometryChunker, type OdometryStep } from './odometry';

const CALIBRATION = { speedScaleRelSigma: 0.02, gyroBiasSigma: 0.001, gyroScaleSigma: 0.01 };

const step = (tS: number, change: Partial<OdometryStep> = {}): OdometryStep => ({
  tUs: Math.round(tS * 1e6),
  dtS: 0.05,
  dsM: 0.5,
  dpsiRad: 0.01,
  dpsiWhiteVar: 1e-6,
  stopped: false,
  yawUnknown: false,
  speedUnknown: false,
  source: 'ekf',
  ...change,
});

describe('OdometryChunker', () => {
  it('ends a chunk after 2 m or 0.2 s, with the variance of its distance and turn', () => {
    const chunker = new OdometryChunker();
    const chunks = [1, 1.05, 1.1, 1.15].flatMap(t => chunker.add(step(t), CALIBRATION));
    // The fourth step reaches both limits at once: 4 × 0.5 m and 4 × 0.05 s.
    expect(chunks).toHaveLength(1);
    const [chunk] = chunks;
    expect(chunk).toMatchObject({ t0Us: 950_000, t1Us: 1_150_000, dsM: 2, distanceM: 2, reverse: false });
    // 0.0016 from the scale and 0.0004 from the speed's own noise make 0.002 m².
    expect(chunk.dsVar).toBeCloseTo((0.02 * 2) ** 2 + (0.1 * 0.2) ** 2, 12);
    expect(chunk.dpsiVar).toBeCloseTo(4e-6 + (0.001 * 0.2) ** 2 + (0.01 * 0.04) ** 2, 12);
    // A standing car adds no distance, so the duration alone ends this chunk.
    expect(chunker.add(step(1.2, { dsM: 0, dtS: 0.2, stopped: true }), CALIBRATION)).toHaveLength(1);
  });

  it.each<[string, Partial<OdometryStep>]>([
    ['source', { source: 'relative' }],
    ['direction', { reverse: true }],
  ])('never mixes steps of another %s into a chunk', (_, change) => {
    const chunker = new OdometryChunker();
    chunker.add(step(1), CALIBRATION);
    // The change first ends the half metre under way; the new step, longer than 2 m, then fills a
    // chunk alone, so one call returns two.
    const chunks = chunker.add(step(1.05, { ...change, dsM: 3 }), CALIBRATION);
    expect(chunks.map(c => c.dsM)).toEqual([0.5, 3]);
    expect(chunks.map(c => c.distanceM)).toEqual([0.5, 3.5]);
    // A chunk starts one step length before its first step's time, 1.05 s − 0.05 s, exactly where
    // the one before ended.
    expect(chunks[1]).toMatchObject({ t0Us: 1_000_000, ...change });
  });

  it('counts a chunk as stopped only when the car never moved, and as unknown when anything was', () => {
    const chunker = new OdometryChunker();
    chunker.add(step(1, { stopped: true, yawUnknown: true }), CALIBRATION);
    chunker.add(step(1.05, { speedUnknown: true }), CALIBRATION);
    expect(chunker.totals.distanceM).toBe(0); // only finished chunks count
    expect(chunker.flush()).toMatchObject({ stopped: false, yawUnknown: true, speedUnknown: true });
    expect(chunker.flush()).toBeNull();
    expect(chunker.totals.distanceM).toBe(1);
  });
});
