import { expect, it } from 'vitest';
import { CENTRE, TOWN } from '../src/nav/mapmatch/host/testing/sampleDrive';
import { testPage } from './testPage';

const app = testPage('position');

it('follows the car with its navigator in the worker, and goes on when that dies', async () => {
  const page = await app.open();
  const { errorsM, steps, errors, notes } = await page.evaluate(
    roads =>
      driveThroughTown(roads, second => {
        // The worker expects a record here, so an error escapes from it.
        if (second === 90) workers.at(-1)!.postMessage(null);
      }),
    { bytes: [...TOWN.bytes], centre: CENTRE, junctions: [...'ABEFCBEDA'].map(TOWN.node) },
  );
  expect(notes).toEqual([expect.stringMatching(/^nav runtime lost \(runtime "nav" failed: .*TypeError/)]);
  expect(errors).toHaveLength(1);
  expect(Math.max(...errorsM)).toBeLessThan(15);
  // Ten steps a second: the puck glides, also from the one navigator to the other.
  expect(steps.length).toBeGreaterThan(errorsM.length);
  expect(Math.max(...steps.slice(1))).toBeLessThan(10);
});
