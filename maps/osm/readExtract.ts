import { PbfReader } from 'pbf';
import { ids, indexes, integers } from './column';
import { type Extra, NO_EXTRA } from './extra';
import {
  type Box,
  type Extract,
  type Member,
  MISSING_NODE,
  Nodes,
  Relations,
  type TagColumns,
  Ways,
} from './extract';
import { readBlocks } from './readBlocks';

/** Reads an OpenStreetMap extract (`.osm.pbf`), sorted by id as extracts usually are. */
export function readExtract(file: string, extra: Extra = NO_EXTRA): Extract {
  const content = new Content(extra);
  readBlocks(file, (type, data) => {
    if (type === 'OSMHeader') content.readHeader(data);
    else if (type === 'OSMData') content.readData(data);
  });
  return content.finish(file);
}

/** Gathers the elements of all blocks. */
class Content {
  private readonly texts = new Texts();
  private readonly nodes: TaggedIds;
  private readonly ways: TaggedIds;
  private readonly relations: TaggedIds;
  private readonly lon = integers();
  private readonly lat = integers();
  /** Node ids of all ways, one after another; way i begins at wayStart[i]. */
  private readonly wayNodes = ids();
  private readonly wayStart = indexes();
  private readonly members: { kind: Member['kind']; id: number; role: string }[][] = [];
  private bounds: Box | null = null;
  private newestS = 0;

  constructor(private readonly extra: Extra) {
    this.nodes = new TaggedIds(this.texts, extra.nodes);
    this.ways = new TaggedIds(this.texts, extra.ways);
    this.relations = new TaggedIds(this.texts, {});
  }

  readHeader(data: Uint8Array): void {
    new PbfReader(data).readFields((field, _, pbf) => {
      if (field === 1) {
        const [, west, east, north, south] = pbf.readMessage<number[]>((side, box, pbf) => {
          box[side] = pbf.readSVarint() / 1e9;
        }, []);
        this.bounds = [west, south, east, north];
      } else if (field === 4) {
        const feature = pbf.readString();
        if (!['OsmSchema-V0.6', 'DenseNodes'].includes(feature)) throw new Error(`it needs "${feature}"`);
      } else if (field === 32) {
        this.newestS = pbf.readVarint();
      }
    }, null);
  }

  readData(data: Uint8Array): void {
    const block = {
      texts: [] as number[],
      granularity: 100,
      lonOffset: 0,
      latOffset: 0,
      dateGranularity: 1000,
    };
    const groups: number[] = [];
    // The groups come before the numbers that scale their coordinates, so they are read in a second pass.
    const pbf = new PbfReader(data);
    for (let field = pbf.nextField(); field !== 0; field = pbf.nextField()) {
      if (field === 1) {
        pbf.readMessage((_, texts, pbf) => texts.push(this.texts.indexOf(pbf.readString())), block.texts);
      } else if (field === 2) {
        groups.push(pbf.pos);
        pbf.skip(pbf.type);
      } else if (field === 17) block.granularity = pbf.readVarint();
      else if (field === 18) block.dateGranularity = pbf.readVarint();
      else if (field === 19) block.latOffset = pbf.readVarint(true);
      else if (field === 20) block.lonOffset = pbf.readVarint(true);
      else pbf.skip(pbf.type);
    }
    for (const at of groups) {
      pbf.pos = at;
      pbf.readMessage((field, _, pbf) => {
        if (field === 1) this.readNode(pbf, block);
        else if (field === 2) this.readDenseNodes(pbf, block);
        else if (field === 3) this.readWay(pbf, block);
        else if (field === 4) this.readRelation(pbf, block);
      }, null);
    }
  }

  private addNode(id: number, lon: number, lat: number, block: Block): void {
    this.nodes.startElement(id);
    // Nanodegrees to the microdegrees that the app's own files hold.
    this.lon.push(Math.round((block.lonOffset + block.granularity * lon) / 1000));
    this.lat.push(Math.round((block.latOffset + block.granularity * lat) / 1000));
  }

  private readNode(pbf: PbfReader, block: Block): void {
    const node = { ...emptyElement(), lon: 0, lat: 0 };
    pbf.readMessage((field, node, pbf) => {
      if (field === 1) node.id = pbf.readSVarint();
      else if (field === 8) node.lat = pbf.readSVarint();
      else if (field === 9) node.lon = pbf.readSVarint();
      else this.readCommon(field, node, pbf, block);
    }, node);
    this.addNode(node.id, node.lon, node.lat, block);
    this.nodes.addTags(node, block.texts);
  }

  private readDenseNodes(pbf: PbfReader, block: Block): void {
    const dense = { ids: [] as number[], lat: [] as number[], lon: [] as number[], tags: [] as number[] };
    pbf.readMessage((field, dense, pbf) => {
      if (field === 1) pbf.readPackedSVarint(dense.ids);
      else if (field === 8) pbf.readPackedSVarint(dense.lat);
      else if (field === 9) pbf.readPackedSVarint(dense.lon);
      else if (field === 10) pbf.readPackedVarint(dense.tags);
      else if (field === 5) {
        pbf.readMessage((field, _, pbf) => {
          if (field === 2) this.sawTimes(undelta(pbf.readPackedSVarint()), block);
        }, null);
      }
    }, dense);
    const [ids, lat, lon] = [dense.ids, dense.lat, dense.lon].map(undelta);
    let t = 0;
    for (let i = 0; i < ids.length; i++) {
      this.addNode(ids[i], lon[i], lat[i], block);
      // Each node's keys and values end with a 0; without any tags in the block the list is empty.
      for (; dense.tags[t]; t += 2)
        this.nodes.addTag(block.texts[dense.tags[t]], block.texts[dense.tags[t + 1]]);
      t++;
    }
  }

  private readWay(pbf: PbfReader, block: Block): void {
    const way = { ...emptyElement(), refs: [] as number[] };
    pbf.readMessage((field, way, pbf) => {
      if (field === 8) pbf.readPackedSVarint(way.refs);
      else this.readCommon(field, way, pbf, block);
    }, way);
    this.ways.startElement(way.id);
    this.ways.addTags(way, block.texts);
    this.wayStart.push(this.wayNodes.length);
    for (const id of undelta(way.refs)) this.wayNodes.push(id);
  }

  private readRelation(pbf: PbfReader, block: Block): void {
    const relation = { ...emptyElement(), roles: [] as number[], ids: [] as number[], kinds: [] as number[] };
    pbf.readMessage((field, relation, pbf) => {
      if (field === 8) pbf.readPackedVarint(relation.roles);
      else if (field === 9) pbf.readPackedSVarint(relation.ids);
      else if (field === 10) pbf.readPackedVarint(relation.kinds);
      else this.readCommon(field, relation, pbf, block);
    }, relation);
    this.relations.startElement(relation.id);
    this.relations.addTags(relation, block.texts);
    this.members.push(
      undelta(relation.ids).map((id, m) => ({
        id,
        kind: (['node', 'way', 'relation'] as const)[relation.kinds[m]],
        role: this.texts.list[block.texts[relation.roles[m]]],
      })),
    );
  }

  /** The fields that nodes, ways and relations share. */
  private readCommon(field: number, element: Element, pbf: PbfReader, block: Block): void {
    if (field === 1) element.id = pbf.readVarint(true);
    else if (field === 2) pbf.readPackedVarint(element.keys);
    else if (field === 3) pbf.readPackedVarint(element.values);
    else if (field === 4) {
      pbf.readMessage((field, _, pbf) => {
        if (field === 2) this.sawTimes([pbf.readVarint(true)], block);
      }, null);
    }
  }

  private sawTimes(times: number[], block: Block): void {
    for (const time of times) this.newestS = Math.max(this.newestS, (time * block.dateGranularity) / 1000);
  }

  finish(file: string): Extract {
    if (this.ways.count === 0) throw new Error(`${file} holds no roads`);
    let { lastId } = this.nodes;
    for (const { lon, lat, tags } of this.extra.places) {
      this.nodes.startElement(++lastId);
      this.lon.push(Math.round(lon * 1e6));
      this.lat.push(Math.round(lat * 1e6));
      for (const [key, value] of Object.entries(tags)) {
        this.nodes.addTag(this.texts.indexOf(key), this.texts.indexOf(value));
      }
    }

    const [nodeIds, wayIds, relationIds] = [this.nodes, this.ways, this.relations].map(kind =>
      kind.finish(file),
    );
    const nodes = new Nodes(nodeIds.ids, nodeIds.tags, this.lon.finish(), this.lat.finish());
    const refs = Uint32Array.from(this.wayNodes.finish(), id => {
      const node = nodes.indexOf(id);
      return node < 0 ? MISSING_NODE : node;
    });
    this.wayStart.push(refs.length);
    const ways = new Ways(wayIds.ids, wayIds.tags, this.wayStart.finish(), refs, nodes);
    const found = { node: nodes, way: ways, relation: new Relations(relationIds.ids, relationIds.tags, []) };
    const members = this.members.map(list =>
      list.map(({ kind, id, role }): Member => ({ kind, role, index: found[kind].indexOf(id) })),
    );
    return {
      date: this.newestS > 0 ? new Date(this.newestS * 1000).toISOString().slice(0, 10) : null,
      bounds: this.bounds ?? boundsOf(nodes),
      nodes,
      ways,
      relations: new Relations(relationIds.ids, relationIds.tags, members),
    };
  }
}

interface Block {
  /** The block's own texts, as indexes into the texts of all blocks. */
  texts: number[];
  granularity: number;
  lonOffset: number;
  latOffset: number;
  dateGranularity: number;
}

interface Element {
  id: number;
  keys: number[];
  values: number[];
}

function emptyElement(): Element {
  return { id: 0, keys: [], values: [] };
}

/** All texts of the extract, each once. */
class Texts {
  readonly list: string[] = [];
  private readonly indexes = new Map<string, number>();

  indexOf(text: string): number {
    let index = this.indexes.get(text);
    if (index === undefined) {
      index = this.list.push(text) - 1;
      this.indexes.set(text, index);
    }
    return index;
  }
}

/** The ids and tags of the elements of one kind, in the order of the file. */
class TaggedIds {
  lastId = 0;
  private isSorted = true;
  private readonly ids = ids();
  private readonly start = indexes();
  private readonly pairs = indexes();
  /** Tags that the extra file sets on the current element, in place of its own. */
  private set: Record<string, string> | undefined;

  constructor(
    private readonly texts: Texts,
    private readonly extraTags: Record<string, Record<string, string>>,
  ) {}

  get count(): number {
    return this.ids.length;
  }

  startElement(id: number): void {
    if (this.count > 0 && id <= this.lastId) this.isSorted = false;
    this.lastId = id;
    this.ids.push(id);
    this.start.push(this.pairs.length / 2);
    this.set = undefined;
    const extra = this.extraTags[id];
    if (!extra) return;
    for (const [key, value] of Object.entries(extra)) {
      this.addTag(this.texts.indexOf(key), this.texts.indexOf(value));
    }
    this.set = extra;
  }

  addTag(key: number, value: number): void {
    if (this.set && this.texts.list[key] in this.set) return;
    this.pairs.push(key);
    this.pairs.push(value);
  }

  addTags({ keys, values }: Element, blockTexts: number[]): void {
    for (let k = 0; k < keys.length; k++) this.addTag(blockTexts[keys[k]], blockTexts[values[k]]);
  }

  finish(file: string): { ids: Float64Array; tags: TagColumns } {
    if (!this.isSorted) throw new Error(`${file} is not sorted by id; osmium sort can do that`);
    this.start.push(this.pairs.length / 2);
    return {
      ids: this.ids.finish(),
      tags: { start: this.start.finish(), pairs: this.pairs.finish(), texts: this.texts.list },
    };
  }
}

/** Numbers stored as differences, each from the one before it. */
function undelta(differences: number[]): number[] {
  for (let i = 1; i < differences.length; i++) differences[i] += differences[i - 1];
  return differences;
}

function boundsOf({ lon, lat }: Nodes): Box {
  let [west, south, east, north] = [180, 90, -180, -90];
  for (let i = 0; i < lon.length; i++) {
    west = Math.min(west, lon[i] / 1e6);
    east = Math.max(east, lon[i] / 1e6);
    south = Math.min(south, lat[i] / 1e6);
    north = Math.max(north, lat[i] / 1e6);
  }
  return [west, south, east, north];
}
