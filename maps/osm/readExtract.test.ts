import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { DEMO_SOURCE } from '../demo';
import { relationArea, wayArea } from './areas';
import { checkMemory } from './checkMemory';
import { NO_EXTRA } from './extra';
import { MISSING_NODE } from './extract';
import { readExtract } from './readExtract';

describe('an extract', () => {
  const extract = readExtract(DEMO_SOURCE.extract);
  const { nodes, ways, relations } = extract;
  const countTagged = (
    elements: typeof nodes | typeof ways | typeof relations,
    key: string,
    value?: string,
  ) =>
    Array.from(elements.ids, (_, i) => elements.tag(i, key)).filter(tag => (value ? tag === value : tag))
      .length;

  it('holds what other tools find in it', () => {
    expect(countTagged(ways, 'building')).toBe(1178);
    expect(
      [nodes, ways, relations].reduce((sum, kind) => sum + countTagged(kind, 'addr:housenumber'), 0),
    ).toBe(781);
    expect(countTagged(relations, 'type', 'restriction')).toBe(14);
    expect(extract.bounds).toEqual([30.7265, 46.4354, 30.7664, 46.4542]);
  });

  it('joins ways to their nodes', () => {
    const way = ways.indexOf(282556548);
    expect(ways.tags(way)).toMatchObject({ highway: 'secondary', name: 'Шевченка проспект' });
    expect(ways.line(way)).toHaveLength(23);
    expect([ways.line(way)[0], ways.line(way).at(-1)]).toEqual([
      [30.750723, 46.456975],
      [30.757133, 46.441002],
    ]);
    expect(ways.refs.filter(ref => ref !== MISSING_NODE && ref >= nodes.count)).toHaveLength(0);
  });

  it('closes the areas of ways and relations', () => {
    const areas = [
      ...Array.from(ways.ids.keys(), way => wayArea(extract, way)),
      ...Array.from(relations.ids.keys(), relation => relationArea(extract, relation)),
    ].flatMap(area => area ?? []);
    expect(areas.length).toBeGreaterThan(1178);
    expect(areas.flat().filter(ring => `${ring[0]}` !== `${ring.at(-1)}`)).toEqual([]);
  });

  it('takes what it lacks from the extra data', () => {
    const { nodes, ways } = readExtract(DEMO_SOURCE.extract, {
      ...NO_EXTRA,
      places: [{ lon: 30.7, lat: 46.5, tags: { place: 'city' } }],
      ways: { 282556548: { highway: 'primary', maxspeed: '50' } },
    });
    expect(ways.tags(ways.indexOf(282556548))).toMatchObject({
      highway: 'primary',
      maxspeed: '50',
      lanes: '4',
    });
    expect(nodes.position(nodes.count - 1)).toEqual([30.7, 46.5]);
    expect(nodes.tags(nodes.count - 1)).toEqual({ place: 'city' });
  });
});

it('says what to do when a region is too large for the memory', () => {
  const extract = readExtract(DEMO_SOURCE.extract);
  const [west, south, east, north] = extract.bounds;
  expect(() => checkMemory(extract, extract.bounds, 500_000)).toThrow(
    /its 1,\d+ ways need about 1 MB of memory, and Node may use 0\. Choose a smaller area with --box/,
  );
  const quarter = [west, south, (west + east) / 2, (south + north) / 2] as const;
  expect(() => checkMemory(extract, quarter, 1_000_000)).not.toThrow();
});

describe('a file that is no whole extract', () => {
  const folder = mkdtempSync(join(tmpdir(), 'extract-'));
  afterAll(() => rmSync(folder, { recursive: true }));
  const whole = readFileSync(DEMO_SOURCE.extract);
  const changed = Buffer.from(whole);
  changed[70_000] ^= 0xff;

  it.each([
    ['empty', Buffer.alloc(0), /empty\.osm\.pbf is empty/],
    [
      'cut',
      whole.subarray(0, 100_000),
      /cut\.osm\.pbf is damaged at byte \d+: a block needs \d+ bytes, \d+ are left/,
    ],
    ['changed', changed, /changed\.osm\.pbf is damaged at byte \d+/],
    [
      'text',
      Buffer.from('<osm version="0.6">'),
      /text\.osm\.pbf is damaged at byte 0: no OpenStreetMap block/,
    ],
  ])('%s is refused with the reason', (name, bytes, message) => {
    const file = join(folder, `${name}.osm.pbf`);
    writeFileSync(file, bytes);
    expect(() => readExtract(file)).toThrow(message);
  });
});
