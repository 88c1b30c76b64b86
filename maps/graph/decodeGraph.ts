/**
 * Reads a whole road-graph file into plain records, slowly and without the app's reader, so that tests can
 * hold what was written against what was meant. It refuses a file whose tables contradict each other.
 */

export interface DecodedGraph {
  /**
   * Text from the header, up to the first NUL.
   */
  osmDate: string;
  /**
   * Nodes and edges are keyed "tile:index", where the tile counts row by row through the file's
   * grid and the index is the place in that tile's own table.
   */
  nodes: Map<string, DecodedNode>;
  edges: Map<string, DecodedEdge>;
  restrictions: { kind: number; via: string; from: string; to: string }[];
  /** For each tile, as "column/row", the edges that pass through it. */
  crossing: Map<string, string[]>;
  zoom: number;
}

/**
 * Positions are in degrees, converted from the file's microdegrees; flags are the raw bits.
 */
export interface DecodedNode {
  lon: number;
  lat: number;
  flags: number;
  /** The edges that end here, each with the end that does: "from" or "to". */
  ends: { edge: string; end: 'from' | 'to' }[];
}

/**
 * An edge is stored in the tile of its from node, while its to node may lie in another tile.
 */
export interface DecodedEdge {
  from: string;
  to: string;
  cls: number;
  oneway: number;
  flags: number;
  maxspeedKph: number;
  lengthM: number;
  wayId: number;
  line: [lon: number, lat: number][];
}

export function decodeGraph(bytes: Uint8Array): DecodedGraph {
  // The offset and length matter when the bytes are a view into a larger buffer. Numbers are read
  // as little-endian.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const u8 = (at: number) => view.getUint8(at);
  const u16 = (at: number) => view.getUint16(at, true);
  const u32 = (at: number) => view.getUint32(at, true);
  const degrees = (at: number) => view.getInt32(at, true) / 1e6;
  const point = (at: number): [number, number] => [degrees(at), degrees(at + 4)];
  // A reference across tiles is a 32-bit tile number and a 16-bit index, written in the same form
  // as the map keys so that it can be looked up directly.
  const name = (at: number) => `${u32(at)}:${u16(at + 4)}`;
  const text = (at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length));
  if (text(0, 4) !== 'VIVA' || u16(4) !== 1) throw new Error('not a road graph');

  const [x0, y0, columns, rows] = [u32(8), u32(12), u32(16), u32(20)];
  const graph: DecodedGraph = {
    osmDate: text(40, 16).split('\0')[0],
    nodes: new Map(),
    edges: new Map(),
    restrictions: [],
    crossing: new Map(),
    zoom: u16(6),
  };
  for (let tile = 0; tile < columns * rows; tile++) {
    // The index at u32(32) holds offsets relative to the tile data at u32(36). A tile ends where
    // the next one starts, so the index needs one entry more than there are tiles.
    const start = u32(36) + u32(u32(32) + 4 * tile);
    const end = u32(36) + u32(u32(32) + 4 * tile + 4);
    // An empty tile takes no bytes and gets no entry in crossing.
    if (start === end) continue;
    const [nodes, refs, edges, vertices, restrictions, crossing] = [0, 4, 8, 12, 16, 20].map(at =>
      u32(start + at),
    );
    // The tables follow the 24-byte tile header without gaps, so each start depends on the counts
    // before it. With 2 nodes, 2 refs, 1 edge, 2 vertices, no restrictions and 1 crossing, the
    // tile is 24 + 32 + 16 + 28 + 16 + 0 + 8 = 124 bytes long.
    const refsAt = start + 24 + 16 * nodes;
    const edgesAt = refsAt + 8 * refs;
    const verticesAt = edgesAt + 28 * edges;
    const restrictionsAt = verticesAt + 8 * vertices;
    const crossingAt = restrictionsAt + 20 * restrictions;
    if (crossingAt + 8 * crossing !== end) throw new Error(`tile ${tile} does not end where its tables do`);

    for (let n = 0; n < nodes; n++) {
      const at = start + 24 + 16 * n;
      const ends: DecodedNode['ends'] = [];
      // A node holds the index of its first ref and their number; the refs are shared by the whole
      // tile.
      for (let r = u32(at + 8); r < u32(at + 8) + u16(at + 12); r++) {
        ends.push({ edge: name(refsAt + 8 * r), end: u16(refsAt + 8 * r + 6) === 0 ? 'from' : 'to' });
      }
      const [lon, lat] = point(at);
      graph.nodes.set(`${tile}:${n}`, { lon, lat, flags: u16(at + 14), ends });
    }
    for (let e = 0; e < edges; e++) {
      const at = edgesAt + 28 * e;
      const line: DecodedEdge['line'] = [];
      for (let v = u32(at + 20); v < u32(at + 20) + u16(at + 6); v++) line.push(point(verticesAt + 8 * v));
      graph.edges.set(`${tile}:${e}`, {
        from: `${tile}:${u16(at)}`,
        to: name(at + 8),
        cls: u8(at + 2),
        oneway: u8(at + 3),
        flags: u16(at + 4),
        maxspeedKph: u8(at + 14),
        lengthM: view.getFloat32(at + 16, true),
        wayId: u32(at + 24),
        line,
      });
    }
    for (let r = 0; r < restrictions; r++) {
      const at = restrictionsAt + 20 * r;
      // The junction is given by index alone, so a restriction has to be stored in the tile of its
      // via node.
      const via = `${tile}:${u16(at)}`;
      graph.restrictions.push({ kind: u8(at + 2), via, from: name(at + 4), to: name(at + 12) });
    }
    const listed = Array.from({ length: crossing }, (_, i) => name(crossingAt + 8 * i));
    graph.crossing.set(`${x0 + (tile % columns)}/${y0 + Math.floor(tile / columns)}`, listed);
  }
  // Keys are unique per tile and index, so the map sizes are the sums over all tiles.
  if (graph.nodes.size !== u32(24) || graph.edges.size !== u32(28))
    throw new Error('the header counts wrong');
  return graph;
}
