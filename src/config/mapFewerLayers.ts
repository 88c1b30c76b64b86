import { type MapStyle, mentions, type StyleLayer } from './mapStyle';

/** A layer that draws some classes of its data. */
interface ClassLayer {
  layer: StyleLayer;
  classes: string[];
  color: unknown;
  width: Width | null;
  /** All in which layers must agree to become one. */
  look: string;
}

/** It grows with the zoom. */
interface Width {
  base: number;
  stops: [zoom: number, points: unknown][];
}

/**
 * The same picture from fewer layers: the map has work with each of them in every frame and tile, and the roads alone
 * are thirty. Neighbours that differ only by class, colour, width and first zoom become one, in which the classes lie
 * over each other as their layers did.
 */
export function withFewerLayers(style: MapStyle): MapStyle {
  const piles: (StyleLayer | ClassLayer[])[] = [];
  for (const layer of style.layers) {
    const next = asClassLayer(layer);
    const pile = piles.at(-1);
    if (next && Array.isArray(pile) && fits(next, pile)) pile.push(next);
    else piles.push(next ? [next] : layer);
  }
  return { ...style, layers: piles.map(pile => (Array.isArray(pile) ? joined(pile) : pile)) };
}

/** Null for a layer that stays as it is. */
function asClassLayer(layer: StyleLayer): ClassLayer | null {
  const { id: _, type, filter, minzoom = 0, layout, paint = {}, ...others } = layer;
  if (type !== 'line' && type !== 'fill') return null;
  const { [`${type}-color`]: color, 'line-width': lineWidth, ...otherPaint } = paint;
  const classes = classesOf(filter);
  const width = asWidth(lineWidth);
  if (!classes || color === undefined || mentions(color, 'zoom')) return null;
  if ((lineWidth !== undefined && !width) || !Number.isInteger(minzoom)) return null;
  if (layout?.[`${type}-sort-key`] !== undefined) return null;
  return {
    layer,
    classes,
    color,
    width,
    look: JSON.stringify([type, others, layout, otherPaint, width?.base]),
  };
}

const CLASS = ['get', 'class'];

/** The only classes that a filter lets through, where it says so. */
function classesOf(filter: unknown): string[] | null {
  if (!Array.isArray(filter)) return null;
  const [operator, property, value] = filter;
  if (operator === 'all') return filter.map(classesOf).find(classes => classes !== null) ?? null;
  if (String(property) !== String(CLASS)) return null;
  if (operator === '==' && typeof value === 'string') return [value];
  return operator === 'in' && value[0] === 'literal' ? value[1] : null;
}

function asWidth(value: unknown): Width | null {
  if (!Array.isArray(value) || value[0] !== 'interpolate' || value[1][0] !== 'exponential') return null;
  const [, [, base], , ...pairs] = value;
  const stops: Width['stops'] = [];
  for (let i = 0; i < pairs.length; i += 2) stops.push([pairs[i], pairs[i + 1]]);
  return { base, stops };
}

function fits(next: ClassLayer, pile: ClassLayer[]): boolean {
  const isDrawn = (name: string) => pile.some(({ classes }) => classes.includes(name));
  return next.look === pile[0].look && !next.classes.some(isDrawn);
}

function joined(pile: ClassLayer[]): StyleLayer {
  const [{ layer, width }] = pile;
  if (pile.length === 1) return layer;
  const { type, layout, paint } = layer;
  const firstZooms = pile.map(({ layer }) => layer.minzoom ?? 0);
  const shown = pile.map(({ layer }, i) => ['all', ['>=', ['zoom'], firstZooms[i]], layer.filter]);
  const colors = pile.map(({ color }) => color);
  return {
    ...layer,
    minzoom: Math.min(...firstZooms),
    filter: byClass(pile, shown, false),
    layout: { ...layout, [`${type}-sort-key`]: byClass(pile, [...pile.keys()]) },
    paint: {
      ...paint,
      [`${type}-color`]: byClass(pile, colors),
      ...(width && { 'line-width': joinedWidth(pile) }),
    },
  };
}

function byClass(pile: ClassLayer[], values: unknown[], other = values[0]): unknown[] {
  return ['match', CLASS, ...pile.flatMap(({ classes }, i) => [classes, values[i]]), other];
}

function joinedWidth(pile: ClassLayer[]): unknown[] {
  const widths = pile.map(({ width }) => width!);
  const zooms = new Set(widths.flatMap(({ stops }) => stops.map(([zoom]) => zoom)));
  const stops = [...zooms]
    .sort((a, b) => a - b)
    .flatMap(zoom => [
      zoom,
      byClass(
        pile,
        widths.map(width => widthAt(width, zoom)),
      ),
    ]);
  return ['interpolate', ['exponential', widths[0].base], ['zoom'], ...stops];
}

/** What the map finds there between two stops, so that one more stop changes nothing. */
function widthAt({ base, stops }: Width, zoom: number): unknown {
  const next = stops.findIndex(([at]) => at >= zoom);
  if (next < 0) return stops.at(-1)![1];
  const [to, after] = stops[next];
  if (to === zoom || next === 0) return after;
  const [from, before] = stops[next - 1];
  const share = (base ** (zoom - from) - 1) / (base ** (to - from) - 1);
  return ['+', ['*', 1 - share, before], ['*', share, after]];
}
