import type { FileWriter } from '../platform/files';
import { ByteWriter } from './byteWriter';
import { writeBlock } from './fileBlocks';
import { utf8 } from './ulog/utf8';

/*
 * ZIP archives of files as they are, uncompressed. Sizes and checksums follow the content, so an archive can be
 * written in one go. https://pkware.cachefly.net/webdocs/casestudies/APPNOTE.TXT
 */

export type ZipSink = Pick<FileWriter, 'write' | 'writeSoon' | 'close'>;

/** What 32 bits can count: the larger format beyond it is not written here. */
export const MAX_ZIP_BYTES = 0xffffffff;
const MAX_ENTRIES = 0xffff;

const LOCAL_HEADER = 0x04034b50;
const DATA_DESCRIPTOR = 0x08074b50;
const CENTRAL_HEADER = 0x02014b50;
const END_RECORD = 0x06054b50;

const VERSION = 20;
/** Bit 3: checksum and sizes follow the data. Bit 11: names are UTF-8. */
const FLAGS = 0x0808;
const STORED = 0;

const LOCAL_HEADER_BYTES = 30;
const DATA_DESCRIPTOR_BYTES = 16;
const CENTRAL_HEADER_BYTES = 46;
const END_RECORD_BYTES = 22;

interface Entry {
  name: Uint8Array;
  time: number;
  date: number;
  crc: number;
  size: number;
  offset: number;
}

/** The size of an archive of these files. */
export function zipSize(files: readonly { name: string; size: number }[]): number {
  const frameBytes = LOCAL_HEADER_BYTES + DATA_DESCRIPTOR_BYTES + CENTRAL_HEADER_BYTES;
  return files.reduce(
    (sum, { name, size }) => sum + frameBytes + 2 * utf8(name).length + size,
    END_RECORD_BYTES,
  );
}

export class ZipWriter {
  private offset = 0;
  private readonly entries: Entry[] = [];
  private readonly out = new ByteWriter();

  constructor(private readonly sink: ZipSink) {}

  /** `modified`: in the phone's own time zone, as the format has it. */
  async addFile(
    name: string,
    modified: Date,
    content: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  ): Promise<void> {
    const { out } = this;
    const entry = { name: utf8(name), ...dosTime(modified), crc: 0, size: 0, offset: this.offset };
    out.u32(LOCAL_HEADER);
    this.writeFields(entry);
    out.bytes(entry.name);
    this.write(out.take());

    for await (const block of content) {
      entry.crc = crc32(block, entry.crc);
      entry.size += block.length;
      this.count(block);
      await writeBlock(this.sink, block);
    }
    if (entry.size > MAX_ZIP_BYTES) throw new Error(`zip: ${name} is larger than 4 GB`);
    if (this.entries.length === MAX_ENTRIES) throw new Error(`zip: more than ${MAX_ENTRIES} entries`);

    out.u32(DATA_DESCRIPTOR);
    out.u32(entry.crc);
    out.u32(entry.size);
    out.u32(entry.size);
    this.write(out.take());
    this.entries.push(entry);
  }

  /** Writes the table of contents and closes the file. */
  finish(): void {
    const { out, entries } = this;
    const start = this.offset;
    for (const entry of entries) {
      out.u32(CENTRAL_HEADER);
      out.u16(VERSION);
      this.writeFields(entry);
      out.u16(0); // comment
      out.u16(0); // disk
      out.u16(0); // internal attributes
      out.u32(0); // external attributes
      out.u32(entry.offset);
      out.bytes(entry.name);
    }
    this.write(out.take());
    const size = this.offset - start;

    out.u32(END_RECORD);
    out.u16(0); // this disk
    out.u16(0); // the disk with the table of contents
    out.u16(entries.length);
    out.u16(entries.length);
    out.u32(size);
    out.u32(start);
    out.u16(0); // comment
    this.write(out.take());
    this.sink.close();
  }

  /** What both headers of a file have in common. Before the content is written, checksum and size are 0. */
  private writeFields({ name, time, date, crc, size }: Entry): void {
    const { out } = this;
    out.u16(VERSION);
    out.u16(FLAGS);
    out.u16(STORED);
    out.u16(time);
    out.u16(date);
    out.u32(crc);
    out.u32(size);
    out.u32(size);
    out.u16(name.length);
    out.u16(0); // extra fields
  }

  private write(bytes: Uint8Array): void {
    this.count(bytes);
    this.sink.write(bytes);
  }

  private count({ length }: Uint8Array): void {
    if (this.offset + length > MAX_ZIP_BYTES) throw new Error('zip: archive is larger than 4 GB');
    this.offset += length;
  }
}

function dosTime(at: Date): { time: number; date: number } {
  const year = Math.min(2107, Math.max(1980, at.getFullYear()));
  return {
    time: at.getHours() * 2048 + at.getMinutes() * 32 + Math.floor(at.getSeconds() / 2),
    date: (year - 1980) * 512 + (at.getMonth() + 1) * 32 + at.getDate(),
  };
}

/** Four tables take the bytes four at a time, which is three times as fast as one by one. */
const [T0, T1, T2, T3] = crcTables();

/** Continues the checksum over more bytes; it begins with 0. */
export function crc32(bytes: Uint8Array, crcSoFar = 0): number {
  const end = bytes.length;
  let crc = ~crcSoFar;
  let i = 0;
  for (; i + 3 < end; i += 4) {
    crc ^= bytes[i] | (bytes[i + 1] << 8) | (bytes[i + 2] << 16) | (bytes[i + 3] << 24);
    crc = T3[crc & 255] ^ T2[(crc >>> 8) & 255] ^ T1[(crc >>> 16) & 255] ^ T0[crc >>> 24];
  }
  for (; i < end; i++) crc = (crc >>> 8) ^ T0[(crc ^ bytes[i]) & 255];
  return ~crc >>> 0;
}

function crcTables(): Uint32Array[] {
  const first = Uint32Array.from({ length: 256 }, (_, byte) => {
    let crc = byte;
    for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1;
    return crc;
  });
  const tables = [first];
  while (tables.length < 4) {
    tables.push(tables[tables.length - 1].map(crc => (crc >>> 8) ^ first[crc & 255]));
  }
  return tables;
}
