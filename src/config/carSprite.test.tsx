// @vitest-environment happy-dom
import { renderHook, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import carSheet from '../../assets/map/car-sheet.png';
import * as files from '../platform/files.memory';
import { useCarSprite } from './carSprite';

const FOLDER = `${files.documentsUri}/map-car`;
const ASSET = `${files.cacheUri}/sheet.png`;

it('lays out the images once for all maps, and again where that failed', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // No asset is set yet, so this install fails before it copies anything; the warning marks its
  // end, after which a new subscriber can start another.
  renderHook(useCarSprite);
  await waitFor(() => expect(warn).toHaveBeenCalledOnce());

  files.makeFolder(`${FOLDER}/of-an-older-build`);
  files.makeFolder(files.cacheUri);
  files.writeText(ASSET, 'pixels');
  files.fake.setAsset(carSheet, ASSET);
  const maps = [1, 2].map(() => renderHook(useCarSprite).result);
  await waitFor(() => expect(maps.map(({ current }) => current)).not.toContain(null));
  const url = maps[0].current;
  // One folder is left: the install removed that of the other version.
  expect(files.list(FOLDER).map(({ uri }) => `${uri}/car`)).toEqual([url]);
  expect(files.readText(`${url}@2x.png`)).toBe('pixels');
  // Two copies, one for each pixel density, make a single install, so the second map joined the
  // first one's.
  expect(files.fake.calls.filter(([name]) => name === 'copy')).toHaveLength(2);
});
