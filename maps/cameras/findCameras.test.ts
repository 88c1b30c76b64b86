import { expect, it } from 'vitest';
import { drawnExtract } from '../osm/drawnExtract';
import { findCameras } from './findCameras';

it('knows extra cameras, those of relations with their direction, and those of nodes', () => {
  const extract = drawnExtract(
    `
      A---B---C

      D   E   F
    `,
    {
      metres: 100,
      nodes: {
        B: { highway: 'speed_camera', maxspeed: '70' },
        D: { highway: 'speed_camera', maxspeed: 'UA:urban' },
        E: { highway: 'speed_camera' },
      },
      relations: [
        { tags: { enforcement: 'maxspeed', maxspeed: '60' }, members: { from: 'C', device: 'B' } },
        { tags: { enforcement: 'traffic_signals' }, members: { from: 'A', device: 'F' } },
      ],
    },
  );
  const at = (letter: string) => {
    const [lon, lat] = extract.nodes.position('ABCDEF'.indexOf(letter));
    return { lon, lat };
  };
  const outside = { lon: 31, lat: 50 };
  const extra = [
    { ...at('E'), bearing: 90, limitKph: 50 },
    { ...at('F'), listed: false, madeUp: true },
    outside,
  ];
  const place = (letter: string) => [at(letter).lat, at(letter).lon];
  expect(findCameras(extract, extract.bounds, extra)).toEqual([
    [...place('E'), 90, 50, 1 | 2],
    [...place('F'), -1, 0, 4],
    [...place('B'), 270, 60, 1],
    [...place('D'), -1, 50, 1],
  ]);
});
