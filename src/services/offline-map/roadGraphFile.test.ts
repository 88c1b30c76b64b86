/*
 * Installs small drawn graphs in the in-memory file system and checks when the active graph is
 * opened, shared, replaced or refused. `release` writes the file before the installed record that
 * points to it. `opened` counts the opens since it was last asked, so a test calls it once to
 * clear the count before the step it measures.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { drawnGraph } from '../../../maps/graph/drawn';
import * as files from '../../platform/files.memory';
import { fake, makeFolder, openRead, writeText } from '../../platform/files.memory';
import { packFile } from './installedMaps';
import { activeRoadGraph, offlineMaps, openActiveRoadGraph } from './offlineMaps';
import { fileHandleByteSource } from './roadGraphFile';

const GRAPH = packFile('odesa.graph.bin');

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/** Installs a road graph of one region as a new release. */
function release(md5: string, content: Uint8Array): void {
  makeFolder(packFile('common'));
  const file = files.openWrite(GRAPH);
  file.write(content);
  file.close();
  const region = { region: 'odesa', name: { uk: '', en: '' }, osm_date: '', size: 0 };
  offlineMaps.packs.saveInstalled({
    common: null,
    regions: { odesa: { ...region, bounds: [22, 44, 40, 52], graph: { size: 0, md5 } } },
    active: 'odesa',
  });
}

/**
 * `splice(0)` empties the log while reading it, which also drops the calls of other kinds.
 */
const opened = () => fake.calls.splice(0).filter(([operation]) => operation === 'openRead').length;

it('keeps one graph open and follows the active release', () => {
  expect(activeRoadGraph.current()).toBeNull();
  release('a', drawnGraph('A---B').bytes);
  const first = activeRoadGraph.current()!;
  // The centre is the middle of the installed bounds: (44 + 52) / 2 = 48 and (22 + 40) / 2 = 31.
  expect(first).toMatchObject({ key: 'odesa:a', file: { centre: { lat: 48, lon: 31 } } });
  expect(first.graph.frame.origin).toEqual({ lat: 48, lon: 31 });
  opened();
  expect([activeRoadGraph.current(), activeRoadGraph.currentKey()]).toEqual([first, first.key]);
  expect(opened()).toBe(0);

  release('b', drawnGraph('A---B---C').bytes);
  const second = activeRoadGraph.current()!;
  expect([second.key, second.graph.info.nodes]).toEqual(['odesa:b', 3]);
  const own = openActiveRoadGraph(16)!;
  own.close();
  // Reads a tile after `own` was closed: the shared graph has its own handle and must still
  // answer.
  expect(second.graph.tilesInBounds(-180, -85, 180, 85).map(tile => second.graph.tile(tile))).toHaveLength(1);
});

it('tries a refused file once until the next release, and for each caller of its own', () => {
  release('bad', new TextEncoder().encode('VIVA'.padEnd(100, ' ')));
  opened();
  // Two calls but one open, as the failure is kept for this release. The calls below bypass that
  // memory and open the file each time.
  expect([activeRoadGraph.current(), activeRoadGraph.current(), opened()]).toEqual([null, null, 1]);
  expect([openActiveRoadGraph(16), openActiveRoadGraph(16), opened()]).toEqual([null, null, 2]);
  expect(console.warn).toHaveBeenCalledWith(
    expect.stringMatching(/^road graph odesa: not a format-1 road graph/),
  );
  release('good', drawnGraph('A---B').bytes);
  expect(activeRoadGraph.current()?.key).toBe('odesa:good');
});

it('reads exactly what was asked for, from the file as it was when it was opened', () => {
  writeText(GRAPH, '0123456789');
  const source = fileHandleByteSource(GRAPH);
  writeText(GRAPH, 'replaced');
  expect(new TextDecoder().decode(source.read(7, 3))).toBe('789');
  // Ten bytes leave 3 from offset 7, so asking for 4 must throw instead of giving a shorter array.
  expect(() => source.read(7, 4)).toThrow('short read at 7: 3 of 4');
  source.close();
  expect(() => openRead(`${GRAPH}.none`)).toThrow();
});
