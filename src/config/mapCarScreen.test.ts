/*
 * Checks the two changes that make the style of the car's screen: ways on foot are filtered out,
 * and places are narrowed to those for drivers and enlarged by the screen's scale.
 */
import { expect, test } from 'vitest';
import { carMapStyle } from './mapCarScreen';
import { DRIVER_POI_FILTER } from './mapLabels';

const layout = { 'text-size': 11, 'icon-size': 1, 'text-anchor': 'top' };
const named = ['has', 'name'];
const style = {
  layers: [
    { id: 'road', type: 'line', 'source-layer': 'transportation' },
    { id: 'road_label', type: 'symbol', 'source-layer': 'transportation_name', filter: named },
    { id: 'poi_r1', type: 'symbol', 'source-layer': 'poi', filter: named, layout },
    { id: 'water', type: 'fill', 'source-layer': 'water' },
  ],
};

test("the car's screen shows streets for cars and places for drivers", () => {
  const [road, roadLabel, poi, water] = carMapStyle(style, null).layers;
  const onWheels = ['!', ['in', ['get', 'class'], ['literal', ['path', 'pedestrian']]]];
  // A layer without a filter takes the new one as it is; an existing filter is joined to it by
  // "all".
  expect([road.filter, roadLabel.filter]).toEqual([onWheels, ['all', named, onWheels]]);
  expect(poi).toEqual({ ...style.layers[2], filter: ['all', named, DRIVER_POI_FILTER] });
  expect(water).toBe(style.layers[3]);
});

// Sizes are rounded up to stay at or above the minimum: at 0.75, 24 / 0.75 is 32, and 36 / (19 *
// 0.75) = 2.526 becomes 2.53.
test.each([
  [0.75, 32, 2.53],
  [1, 24, 1.9],
  [1.5, 16, 1.27],
  [3, 8, 0.64],
])('on a screen of scale %d places have texts of %d and icons of %d', (scale, text, icon) => {
  expect(carMapStyle(style, scale).layers[2].layout).toEqual({
    ...layout,
    'text-size': text,
    'icon-size': icon,
  });
});
