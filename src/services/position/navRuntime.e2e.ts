import { expect, it } from 'vitest';
import { CENTRE, followHere, sampleDrive, TOWN, timeless } from '../../nav/mapmatch/host/testing/sampleDrive';
import { openNavigatorPage } from './testing/navigatorPage';

it('gives the same track in the browser as here, to the last bit', async () => {
  const { page, close } = await openNavigatorPage('src/services/position/navRuntime.page.ts');
  try {
    await page.waitForFunction(() => 'playDrive' in globalThis);
    const batches = sampleDrive();
    const { snapshots, errors } = await page.evaluate(
      ({ batches, roads }) => globalThis.playDrive(batches, roads),
      { batches, roads: { bytes: [...TOWN.bytes], centre: CENTRE } },
    );
    expect(errors).toEqual([]);
    expect(snapshots.map(snapshot => timeless(snapshot!))).toEqual(
      followHere(batches).map(({ snapshot }) => snapshot),
    );
  } finally {
    await close();
  }
});
