import { expect, test } from 'vitest';
import { cssToHex, FALLBACK_PALETTE, stylePalette, valueAt } from './mapPalette';

test.each([
  ['hsla(35,8%,85%,0.9)', '#DCD9D6'],
  ['hsl(30,8%,27%)', '#4A453F'],
  ['hsl(-30,100%,50%)', '#FF0080'],
  [' rgba(158, 189, 255, 0.5) ', '#9EBDFF'],
  ['#fea8', '#FFEEAA'],
  ['transparent', null],
  ['rgb(1,2)', null],
])('%s as hex', (text, hex) => {
  expect(cssToHex(text)).toBe(hex);
});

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
  expect(stylePalette({ layers })).toEqual({ ...FALLBACK_PALETTE.light, building: '#EAE7E3' });
  expect(stylePalette({ layers: layers.slice(1) })).toBeNull();
});
