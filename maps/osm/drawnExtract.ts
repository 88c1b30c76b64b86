import { dedent, findJunctions, type PictureScale, placeOn } from '../picture';
import { type Extract, type Member, MISSING_NODE, Nodes, Relations, type TagColumns, Ways } from './extract';

type Tags = Record<string, string>;

export interface DrawnMap extends PictureScale {
  /** Ways by the places that they pass: `{ ABC: { highway: 'primary' } }`. A small letter is a missing node. */
  ways?: Record<string, Tags>;
  nodes?: Record<string, Tags>;
  /** Members by role; each names a place or a way of the picture, and anything else is missing. */
  relations?: { tags: Tags; members: Record<string, string> }[];
}

/**
 * Makes a small extract for tests. The picture gives the places, as capital letters and digits; its lines
 * are for the eye only.
 */
export function drawnExtract(
  picture: string,
  { ways = {}, nodes = {}, relations = [], ...scale }: DrawnMap,
): Extract {
  const places = findJunctions(dedent(picture));
  const letters = [...places.keys()];
  const positions = [...places.values()].map(placeOn(scale));
  const e6 = (degrees: number) => Math.round(degrees * 1e6);

  const drawnNodes = new Nodes(
    idsFrom(1, letters.length),
    tagColumns(letters.map(letter => nodes[letter] ?? {})),
    Int32Array.from(positions, ({ lon }) => e6(lon)),
    Int32Array.from(positions, ({ lat }) => e6(lat)),
  );
  const paths = Object.keys(ways);
  const refs = [...paths.join('')].map(letter =>
    places.has(letter) ? letters.indexOf(letter) : MISSING_NODE,
  );
  const first = [0];
  for (const path of paths) first.push(first[first.length - 1] + path.length);
  const members = relations.map(relation =>
    Object.entries(relation.members).map(([role, name]): Member => {
      const node = letters.indexOf(name);
      return node < 0
        ? { kind: 'way', index: paths.indexOf(name), role }
        : { kind: 'node', index: node, role };
    }),
  );
  const [lons, lats] = [drawnNodes.lon, drawnNodes.lat].map(column =>
    Array.from(column, degreesE6 => degreesE6 / 1e6),
  );
  return {
    date: '2024-05-31',
    bounds: [Math.min(...lons), Math.min(...lats), Math.max(...lons), Math.max(...lats)],
    nodes: drawnNodes,
    ways: new Ways(
      idsFrom(101, paths.length),
      tagColumns(Object.values(ways)),
      Uint32Array.from(first),
      Uint32Array.from(refs),
      drawnNodes,
    ),
    relations: new Relations(
      idsFrom(201, members.length),
      tagColumns(relations.map(({ tags }) => tags)),
      members,
    ),
  };
}

function idsFrom(first: number, count: number): Float64Array {
  return Float64Array.from({ length: count }, (_, i) => first + i);
}

function tagColumns(all: Tags[]): TagColumns {
  const texts = all.flatMap(tags => Object.entries(tags).flat());
  const start = [0];
  for (const tags of all) start.push(start[start.length - 1] + Object.keys(tags).length);
  return { texts, pairs: Uint32Array.from(texts.keys()), start: Uint32Array.from(start) };
}
