import { expect, it } from 'vitest';
import { byDetour } from './detours';

const places = Array.from({ length: 12 }, (_, i) => ({
  id: `${i}`,
  title: '',
  detail: null,
  lat: 0,
  lon: 0,
}));
const idsBy = (estimates?: Record<string, number | null>, typed = 'кафе') =>
  byDetour(places, estimates, typed).map(({ id }) => +id);

it('orders the places that were asked about, once all have an answer', () => {
  const answers = [300, 20, null, 20, 90, 80, 70, null, 60, 50];
  const estimates = Object.fromEntries(answers.map((detourS, i) => [i, detourS]));
  expect(idsBy(estimates)).toEqual([1, 3, 9, 8, 6, 5, 4, 0, 2, 7, 10, 11]);
  const { 9: _, ...incomplete } = estimates;
  expect(idsBy(incomplete)).toEqual(idsBy());
  expect(idsBy()).toEqual(places.map((_, i) => i));
  expect(idsBy(estimates, 'Садова 12')).toEqual(idsBy());
});
