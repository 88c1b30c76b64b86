import type { MapStyle, StyleLayer } from './mapStyle';

/** The GeoJSON file that draws land, sea, borders and names around the active region. */
export interface WorldOutline {
  url: string;
  region: string;
}

/** The ranks of country names that each of the pack's country layers shows. */
const COUNTRY_BANDS: [layer: string, lowest: number, highest: number][] = [
  ['label_country_1', 0, 2],
  ['label_country_2', 3, 4],
  ['label_country_3', 5, 99],
];

/**
 * Surrounds the region with the world outline, in the looks of the pack's own layers. The outline draws above
 * everything; pieces that the region's tiles cover carry a mark and are left out.
 */
export function withWorld(style: MapStyle, world: WorldOutline | null): MapStyle {
  if (!world) return style;
  const find = (id: string) => style.layers.find(layer => layer.id === id);
  const beyondRegion = ['!', ['has', `covered:${world.region}`]];
  const landColor = find('background')?.paint?.['background-color'] ?? '#f8f4f0';
  const waterColor = find('water')?.paint?.['fill-color'] ?? 'rgb(158,189,255)';

  const added: StyleLayer[] = [
    {
      id: 'world_water',
      type: 'fill',
      source: 'world',
      filter: ['all', is('kind', 'water'), beyondRegion],
      paint: { 'fill-color': waterColor, 'fill-antialias': false },
    },
    {
      id: 'world_land',
      type: 'fill',
      source: 'world',
      filter: ['all', is('kind', 'land'), beyondRegion],
      // The outline closes the hairlines between neighbouring pieces.
      paint: { 'fill-color': landColor, 'fill-outline-color': landColor },
    },
  ];

  const regionBorder = find('boundary_3');
  if (regionBorder) {
    added.push(
      copy(regionBorder, 'world_region_boundary', ['all', is('kind', 'region-border'), beyondRegion]),
    );
  }
  const border = find('boundary_2');
  if (border) added.push(copy(border, 'world_boundary', is('kind', 'border')));

  for (const [id, lowest, highest] of COUNTRY_BANDS) {
    const look = find(id);
    if (!look) continue;
    const rank = ['get', 'rank'];
    const layer = copy(look, `world_${id}`, [
      'all',
      is('kind', 'label'),
      ['>=', rank, lowest],
      ['<=', rank, highest],
    ]);
    layer.layout = { ...look.layout, 'text-field': ['get', 'name'], 'symbol-sort-key': rank };
    added.push(layer);
  }

  const seaName = find('water_name_point_label');
  if (seaName) {
    const layout = { ...seaName.layout, 'text-field': ['concat', ['get', 'name'], '\n', ['get', 'name_uk']] };
    const far = copy(seaName, 'world_water_name', ['all', is('kind', 'sea-label'), is('near', 0)]);
    far.layout = { ...layout, 'text-size': ['interpolate', ['linear'], ['zoom'], 1, 12, 5, 20] };
    const near = copy(seaName, 'world_water_name_near', ['all', is('kind', 'sea-label'), is('near', 1)]);
    near.layout = layout;
    near.minzoom = 5;
    added.push(far, near);
  }

  const replaced = COUNTRY_BANDS.map(([id]) => id);
  return {
    ...style,
    sources: { ...style.sources, world: { type: 'geojson', data: world.url, maxzoom: 14 } },
    layers: [...style.layers.filter(layer => !replaced.includes(layer.id)), ...added],
  };
}

function copy(layer: StyleLayer, id: string, filter: unknown): StyleLayer {
  const { 'source-layer': _, ...look } = layer;
  return { ...look, id, source: 'world', filter };
}

function is(property: string, value: string | number): unknown[] {
  return ['==', ['get', property], value];
}
