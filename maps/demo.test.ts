import { describe, expect, it } from 'vitest';
import { Oneway } from '../src/nav/mapmatch/graph/graphFormat';
import { PlaceFlag } from '../src/nav/search/searchFormat';
import { DEMO_SOURCE, demoGraph, demoSearch } from './demo';
import { type DecodedEdge, decodeGraph } from './graph/decodeGraph';
import { distanceM, inBox } from './osm/extract';
import { readExtract } from './osm/readExtract';
import { decodeSearch } from './search/decodeSearch';

const { bounds, ways, nodes } = readExtract(DEMO_SOURCE.extract);

describe('the road graph of the demo region', () => {
  const { edges } = decodeGraph(demoGraph());
  const total = sumLengths(edges.values());

  it('is as long as the roads of the map data within the region', () => {
    const steps = 200;
    let inside = 0;
    for (let way = 0; way < ways.count; way++) {
      if (
        !/^(primary|secondary|tertiary|unclassified|residential|service)$/.test(
          ways.tag(way, 'highway') ?? '',
        )
      )
        continue;
      if (ways.tag(way, 'motor_vehicle') === 'no') continue;
      const line = ways.line(way);
      for (let i = 1; i < line.length; i++) {
        const [[lonA, latA], [lonB, latB]] = [line[i - 1], line[i]];
        const share = Array.from({ length: steps }, (_, p) => (p + 0.5) / steps).filter(t =>
          inBox([lonA + (lonB - lonA) * t, latA + (latB - latA) * t], bounds),
        );
        inside += (distanceM(line[i - 1], line[i]) * share.length) / steps;
      }
    }
    expect(Math.abs(total / inside - 1)).toBeLessThan(0.01);
  });

  it('is one network, but for roads that only meet outside the region', () => {
    const start = [...edges.values()].find(edge => edge.maxspeedKph === 50)!.from;
    const there = reachable([...edges.values()], start, Oneway.backward);
    const back = reachable([...edges.values()], start, Oneway.forward);
    const joined = [...edges.values()].filter(({ from, to }) =>
      [from, to].every(n => there.has(n) && back.has(n)),
    );
    expect(sumLengths(joined) / total).toBeGreaterThan(0.95);
  });
});

/** The nodes that can be driven to from one, on edges that are not closed in the given direction. */
function reachable(edges: DecodedEdge[], start: string, against: Oneway): Set<string> {
  const seen = new Set([start]);
  for (let before = 0; before < seen.size; ) {
    before = seen.size;
    for (const { from, to, oneway } of edges) {
      if (seen.has(from) && oneway !== against) seen.add(to);
      if (seen.has(to) && (oneway === Oneway.none || oneway === against)) seen.add(from);
    }
  }
  return seen;
}

function sumLengths(edges: Iterable<DecodedEdge>): number {
  return [...edges].reduce((sum, { lengthM }) => sum + lengthM, 0);
}

describe('the search file of the demo region', () => {
  const file = decodeSearch(demoSearch());
  const street = (name: string) => file.entities.find(entity => entity.name === name && entity.kind === 2)!;

  it('has every house number of the map data where it stands', () => {
    const houses = file.entities.flatMap(entity => entity.houses);
    const missing: string[] = [];
    for (let way = 0; way < ways.count; way++) {
      const number = ways.tag(way, 'addr:housenumber');
      const [corner, , opposite] = ways.line(way);
      if (!number || !ways.tag(way, 'addr:street') || !inBox(corner, bounds) || !inBox(opposite, bounds))
        continue;
      const found = houses.some(
        house => house.number === number && distanceM([house.lon, house.lat], corner) < 200,
      );
      if (!found) missing.push(`${ways.tag(way, 'addr:street')} ${number}`);
    }
    expect(missing).toEqual([]);
  });

  it('files streets under Odesa, with their houses and entrances', () => {
    expect(file.entities[0]).toMatchObject({
      name: 'Одеса',
      nameEn: 'Odesa',
      tag: 'place=city',
      parent: null,
    });
    expect(street('Шевченка проспект').parent).toBe('Одеса');
    expect(
      street('Шевченка проспект')
        .houses.find(house => house.number === '29')
        ?.entrances.sort(),
    ).toEqual(['1', '2', '3']);
    expect(file.entities.filter(({ name }) => name === 'Фонтанська дорога')).toHaveLength(1);
  });

  it('lists places to stop of every kind, with their hours', () => {
    expect(new Set(file.stops.map(stop => stop.category))).toEqual(new Set([1, 2, 3, 4, 5, 6]));
    const charging = file.stops.find(stop => stop.category === 2);
    expect(charging).toMatchObject({
      name: 'Зарядка біля парку',
      flags: PlaceFlag.open24h,
      hours: [0, 10080],
    });
  });

  it('can be told apart from another day of the map data', () => {
    expect([file.osmDate, decodeGraph(demoGraph()).osmDate]).toEqual(['2016-06-30', '2016-06-30']);
    expect(nodes.count).toBeGreaterThan(0);
  });
});
