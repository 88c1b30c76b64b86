import { expect, it } from 'vitest';
import {
  CENTRE,
  followHere,
  sampleDrive,
  TOWN,
  timeless,
} from '../src/nav/mapmatch/host/testing/sampleDrive';
import { testPage } from './testPage';

const app = testPage('navigator');

it('gives the same track in the browser as here, to the last bit', async () => {
  const page = await app.open();
  const batches = sampleDrive();
  const { snapshots, errors } = await page.evaluate(({ batches, roads }) => playDrive(batches, roads), {
    batches,
    roads: { bytes: [...TOWN.bytes], centre: CENTRE },
  });
  expect(errors).toEqual([]);
  expect(snapshots.map(snapshot => timeless(snapshot!))).toEqual(
    followHere(batches).map(({ snapshot }) => snapshot),
  );
});
