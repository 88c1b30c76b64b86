import { expect, test } from 'vitest';
import { drawnExtract } from '../osm/drawnExtract';
import { collectFeatures } from './collectFeatures';

const street = (name: string, tags = {}) => ({ highway: 'residential', name, ...tags });

test('a street has one line for its name, however often the map data cuts it', () => {
  const extract = drawnExtract(
    `
      A---B---C---D
              |
              E   F
    `,
    {
      ways: {
        AB: street('Садова'),
        CB: street('Садова', { surface: 'asphalt' }),
        CD: street('Садова', { lanes: '2' }),
        CE: street('Садова'),
        DF: street('Нова'),
      },
    },
  );
  const places = 'ABCDEF';
  const names = collectFeatures(extract, extract.bounds)
    .filter(({ layer }) => layer === 'transportation_name')
    .map(({ properties, geometry }) => {
      const line = geometry.type === 'LineString' ? geometry.coordinates : [];
      const path = line.map(point =>
        [...places].find((_, node) => `${extract.nodes.position(node)}` === `${point}`),
      );
      return `${properties.name} ${[path.join(''), path.toReversed().join('')].sort()[0]}`;
    });
  expect(names.sort()).toEqual(['Нова DF', 'Садова ABCD', 'Садова CE']);
});
