import { expect, it } from 'vitest';
import { DESTINATION_KEY } from '../../services/routing/routeSnapshot';
import { servedName } from './alongPlaces';

it('names a car park after the place that it is for, also in place of a full one', () => {
  const library = { lat: 50, lon: 30, name: 'Library' };
  const fullOne = { lat: 50, lon: 30.01, name: 'Parking near Library', walkTo: library };
  const names = [library, fullOne].map(destination =>
    servedName({ destination, stops: [] }, DESTINATION_KEY),
  );
  expect(names).toEqual(['Library', 'Library']);
});
