/*
 * Checks the order and content of the layer pile that `stackLayers` builds from a style and
 * declared layers. Most layers are bare stubs told apart by id, so a joined string of ids shows
 * the whole order. The later cases look at merged paint, at visibility and at the ground's colour,
 * which `plainGround` reads from the finished pile.
 */
import type { LayerSpecification } from 'maplibre-gl';
import { expect, it } from 'vitest';
import { type DeclaredLayer, plainGround, stackLayers } from './stack';

const layer = (id: string, paint = {}) => ({ id, type: 'line', source: 'map', paint }) as LayerSpecification;
const STYLE = ['land', 'roads', 'houses', 'names'].map(id => layer(id));
const declare = (id: string, place: Partial<DeclaredLayer> = {}): DeclaredLayer => ({
  layer: layer(id),
  ...place,
});

// Declared layers go in one by one: "casing" takes index 2 and moves "houses" to 3, where "line"
// then lands, so the first declared lies lowest.
it.each<[string, DeclaredLayer[]]>([
  ['land roads houses names dot label', [declare('dot'), declare('label')]],
  [
    'land roads casing line houses names',
    [declare('casing', { below: 'houses' }), declare('line', { below: 'houses' })],
  ],
  [
    'land roads houses badge number names',
    [declare('badge', { above: 'houses' }), declare('number', { above: 'badge' })],
  ],
  ['land roads houses names lost', [declare('lost', { below: 'nothing' })]],
])('%s', (expected, declared) => {
  expect(
    stackLayers(STYLE, declared)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(expected);
});

it('changes a layer that the style has where it lies', () => {
  const houses = { layer: { ...layer('houses', { 'line-opacity': 0.5 }), minzoom: 16 } };
  const stack = stackLayers(
    [layer('land'), layer('houses', { 'line-color': 'red' }), layer('names')],
    [houses],
  );
  expect(stack[1]).toMatchObject({ minzoom: 16, paint: { 'line-color': 'red', 'line-opacity': 0.5 } });
  expect(stack).toHaveLength(3);
});

it('hides a layer for as long as there is nothing in its source', () => {
  // One object for all calls: results are remembered by the layer object, and only the latest for
  // each.
  const dot = declare('dot', { source: 'dots' });
  const drawn = (isEmpty: boolean) =>
    stackLayers(STYLE, [dot, declare('world')], source => source === 'dots' && isEmpty).slice(-2);
  expect(drawn(true).map(({ layout }) => layout?.visibility)).toEqual(['none', undefined]);
  expect(drawn(false)[0]).not.toHaveProperty('layout');
  expect(drawn(true)[0]).toBe(drawn(true)[0]);
});

it('leaves only a ground of one colour to the page', () => {
  const shown = (paint: object) => {
    const stack = stackLayers([{ id: 'land', type: 'background', paint }], [declare('dot')]);
    // Hiding touches only the layout, so the colour can still be read from the paint of a hidden
    // ground.
    return [plainGround(stack), stack[0].layout?.visibility];
  };
  expect(shown({ 'background-color': '#eee' })).toEqual(['#eee', 'none']);
  expect(shown({ 'background-color': ['step', ['zoom'], 'red', 9, 'blue'] })).toEqual([null, undefined]);
  expect(shown({ 'background-color': 'red', 'background-opacity': 0.5 })).toEqual([null, undefined]);
});
