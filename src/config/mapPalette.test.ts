/*
 * Checks how a style property is read at one zoom and how a palette is gathered from a style's
 * layers.
 */
import { expect, test } from 'vitest';
import { FALLBACK_PALETTE, stylePalette, valueAt } from './mapPalette';

// A stop at exactly 16 counts as reached, and below the first stop its value holds. A `match`
// gives its fallback, and `case` can't be read.
test.each([
  [['interpolate', ['linear'], ['zoom'], 12, '#aaa', 16, '#bbb', 18, '#ccc'], '#bbb'],
  [['interpolate', ['linear'], ['zoom'], 17, '#aaa', 18, '#bbb'], '#aaa'],
  [['step', ['zoom'], '#aaa', 15, ['match', ['get', 'class'], 'trunk', '#bbb', '#ccc'], 17, '#ddd'], '#ccc'],
  [['case', ['has', 'name'], '#aaa', '#bbb'], null],
])('%j at zoom 16', (value, expected) => {
  expect(valueAt(value, 16)).toBe(expected);
});

test('a palette is whole or none, and shows colours as they look on the land', () => {
  const fill = (id: string, color: string, opacity = 1) => ({
    id,
    type: 'fill',
    paint: { 'fill-color': color, 'fill-opacity': opacity },
  });
  const line = (id: string, color: string) => ({ id, type: 'line', paint: { 'line-color': color } });
  const layers = [
    { id: 'background', type: 'background', paint: { 'background-color': '#F8F4F0' } },
    fill('building', '#DCD9D6', 0.5),
    fill('park', '#D8E8C8', 0.7),
    fill('water', '#9EBDFF'),
    line('road_minor', '#fff'),
    line('road_minor_casing', '#CFCDCA'),
    line('road_trunk_primary', '#fea'),
    line('road_trunk_primary_casing', '#E9AC77'),
  ];
  // The building is half transparent, so its red is midway between DC and the land's F8: EA.
  // Without the background layer there is no land colour, hence no palette.
  expect(stylePalette({ layers })).toEqual({ ...FALLBACK_PALETTE.light, building: '#EAE7E3' });
  expect(stylePalette({ layers: layers.slice(1) })).toBeNull();
});
