import { expect, it, vi } from 'vitest';
import { drawnGraph } from '../../../../maps/graph/drawn';
import { LocalFrame } from '../../geo/frame';
import { memorySource } from '../graph/byteSource';
import { TiledRoadGraph } from '../graph/roadGraph';
import { setRoadGraph, startMapMatch } from './mapMatching';
import { startFromPose } from './starts';
import { newNavState } from './state';

it('starts the matcher as wide as asked, though odometry still on its way starts it too', () => {
  const { bytes, at } = drawnGraph('A-----B');
  const s = newNavState({}, vi.fn());
  setRoadGraph(s, new TiledRoadGraph(memorySource(bytes), new LocalFrame(at.A)), {});
  const field = new LocalFrame(at.A).toCoordinate(0, 500);
  startFromPose(s, { ...field, headingRad: 0, posSigmaM: 10, headingSigmaRad: 0.1 });
  const init = vi.spyOn(s.map.matcher!, 'init');
  // The last metre of 300 m beside the roads, after which the matcher starts by itself.
  s.map.offRoadFromM = -299;
  const step = { tUs: 1e6, dtS: 0.1, dsM: 1, dpsiRad: 0, dpsiWhiteVar: 0, stopped: false };
  s.odometry.add(
    { ...step, yawUnknown: false, speedUnknown: false, source: 'ekf' },
    { speedScaleRelSigma: 0, gyroBiasSigma: 0, gyroScaleSigma: 0 },
  );
  startMapMatch(s, 2);
  expect(init.mock.calls.map(([{ posSigma }]) => posSigma)).toEqual([10, 20]);
});
