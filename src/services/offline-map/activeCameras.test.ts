import { expect, it, vi } from 'vitest';
import * as files from '../../platform/files.memory';
import { packFile } from './installedMaps';
import { activeCameras } from './offlineMaps';

const release = (fingerprint: string) => ({
  common: { osm_date: '', fingerprint },
  regions: {},
  active: null,
});

it('reads the cameras once for each release, damaged or not', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  files.makeFolder(packFile('common'));
  const write = (text: string) => files.writeText(packFile('common/cameras.json'), text);
  write('{"format":1,"cameras":[[50,30,-1,0,2]]}');
  const first = activeCameras(release('a'))!;
  expect(first.index.cameras).toHaveLength(1);
  write('{');
  expect(activeCameras(release('a'))).toBe(first);
  expect([activeCameras(release('b')), activeCameras(release('b'))]).toEqual([null, null]);
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/^speed cameras: ./)]]);
  write('{"format":2}');
  expect(activeCameras(release('c'))!.index.cameras).toEqual([]);
  expect(activeCameras({ ...release('c'), common: null })).toBeNull();
});
