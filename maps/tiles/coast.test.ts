import { expect, test } from 'vitest';
import { inArea } from '../osm/areas';
import type { Position } from '../osm/extract';
import { areaRightOf } from './coast';

// Coastlines as "lon,lat lon,lat | next coastline", with land on their left; "~" is sea and "." land.
test.each([
  ['a western coast', '1,-1 1,5', ['.~~~', '.~~~', '.~~~', '.~~~']],
  ['the same in two pieces', '1,2 1,5 | 1,-1 1,2', ['.~~~', '.~~~', '.~~~', '.~~~']],
  ['an eastern coast', '3,5 3,-1', ['~~~.', '~~~.', '~~~.', '~~~.']],
  ['a strait', '3,5 3,-1 | 1,-1 1,5', ['.~~.', '.~~.', '.~~.', '.~~.']],
  ['two capes', '3,5 3,3 5,3 | 1,-1 1,1 -1,1', ['~~~.', '~~~~', '~~~~', '.~~~']],
  ['a bay', '3,5 3,1 1,1 1,5', ['.~~.', '.~~.', '.~~.', '....']],
  ['an island at sea', '1,1 3,1 3,3 1,3 1,1', ['~~~~', '~..~', '~..~', '~~~~']],
  ['an island off a coast', '1,-1 1,5 | 2,2 3,2 3,3 2,3 2,2', ['.~~~', '.~.~', '.~~~', '.~~~']],
  ['a coast elsewhere', '7,-1 7,5', ['....', '....', '....', '....']],
])('%s', (_, drawn, expected) => {
  const coastlines = drawn
    .split(' | ')
    .map(line => line.split(' ').map(point => point.split(',').map(Number) as Position));
  const sea = areaRightOf(coastlines, [0, 0, 4, 4]);
  const centres = [0.5, 1.5, 2.5, 3.5];
  const map = centres
    .toReversed()
    .map(lat => centres.map(lon => (inArea([lon, lat], sea) ? '~' : '.')).join(''));
  expect(map).toEqual(expected);
});
