import type { StyleSpecification } from '@maplibre/maplibre-gl-style-spec';
import { labelLayers } from './labels';
import { landLayers, raisedBuildings } from './land';
import { roadLayers } from './roadLayers';

/**
 * The map's light look; the app derives the dark one from it. Layer ids matter: the app finds layers by them
 * and colours the dark map by the words in them. "{common}" and "{tiles}" stand for the folder of the common
 * files and for the region's tile archive.
 */
export function mapStyle(): StyleSpecification {
  return {
    version: 8,
    name: 'Vurov',
    glyphs: '{common}/glyphs/{fontstack}/{range}.pbf',
    sprite: '{common}/sprite',
    // Weak light keeps the walls of raised buildings from turning into dark blocks.
    light: { anchor: 'map', intensity: 0.2 },
    sources: { map: { type: 'vector', url: 'pmtiles://{tiles}' } },
    // Streets lie over flat buildings and under raised ones; the app draws the route between those and the names.
    layers: [...landLayers(), ...roadLayers(), raisedBuildings(), ...labelLayers()],
  };
}
