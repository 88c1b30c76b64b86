import { ByteWriter } from '../byteWriter';
import { utf8 } from './utf8';

/*
 * ULog, the log file of the PX4 autopilot: a header, then messages of a size, a type and a payload. Formats
 * describe the records, subscriptions give each a number, and every data message holds one record.
 * https://docs.px4.io/main/en/dev_log/ulog_file_format
 */

export const ULOG_MAGIC = Uint8Array.of(0x55, 0x4c, 0x6f, 0x67, 0x01, 0x12, 0x35);
export const ULOG_VERSION = 1;
/** Lets a reader find the next message behind damaged bytes. */
export const ULOG_SYNC_MAGIC = Uint8Array.of(0x2f, 0x73, 0x13, 0x20, 0x25, 0x0c, 0xbb, 0x12);

export const MSG = {
  flagBits: 0x42, // B
  format: 0x46, // F
  info: 0x49, // I
  addLogged: 0x41, // A
  data: 0x44, // D
  loggingTagged: 0x43, // C
  sync: 0x53, // S
  dropout: 0x4f, // O
} as const;

/** The digits of the Linux kernel's levels. */
export const LOG_LEVEL = { error: 0x33, warning: 0x34, info: 0x36 } as const;
export type LogLevel = keyof typeof LOG_LEVEL;

export type FieldType = `${'int' | 'uint'}${8 | 16 | 32 | 64}_t` | 'float' | 'double' | 'bool' | 'char';

export interface Field {
  type: FieldType;
  name: string;
  /** Absent for a single value. */
  count?: number;
}

export interface Format {
  name: string;
  /** The first is `uint64_t timestamp`. */
  fields: readonly Field[];
}

/** A text for an array of `char`, a list for any other array. */
export type FieldValue = number | boolean | string | ArrayLike<number>;

const CODING = {
  int8_t: 'i8',
  uint8_t: 'u8',
  int16_t: 'i16',
  uint16_t: 'u16',
  int32_t: 'i32',
  uint32_t: 'u32',
  int64_t: 'i64',
  uint64_t: 'u64',
  float: 'f32',
  double: 'f64',
  bool: 'u8',
  char: 'u8',
} as const satisfies Record<FieldType, keyof ByteWriter>;

const HEADER_BYTES = 3;
const FLAG_BITS_BYTES = 40;
const MAX_PAYLOAD_BYTES = 65_535;
const MAX_KEY_BYTES = 255;
const MAX_DROPOUT_MS = 65_535;
const MAX_LOG_LENGTH = 4000;

/** As files spell it: "time_sync:uint64_t timestamp;int64_t utc_us;". */
export function formatString({ name, fields }: Format): string {
  const declared = fields.map(({ type, count, name }) => {
    const array = count === undefined ? '' : `[${count}]`;
    return `${type}${array} ${name};`;
  });
  return `${name}:${declared.join('')}`;
}

/** Writes the messages of one file into a buffer, which `take` hands out in whole messages. */
export class ULogEncoder {
  private readonly out = new ByteWriter();
  private readonly formats = new Map<string, Format>();
  private readonly subscribed = new Map<string, { id: number; format: Format }>();
  private isDefining = true;

  constructor(startUs: number) {
    this.out.bytes(ULOG_MAGIC);
    this.out.u8(ULOG_VERSION);
    this.out.u64(startUs);
    this.message(MSG.flagBits, () => this.out.bytes(new Uint8Array(FLAG_BITS_BYTES)));
  }

  /** Bytes written since the last `take`. */
  get pendingBytes(): number {
    return this.out.length;
  }

  infoString(key: string, text: string): void {
    const value = utf8(text);
    this.info(`char[${value.length}] ${key}`, () => this.out.bytes(value));
  }

  infoUint32(key: string, value: number): void {
    this.info(`uint32_t ${key}`, () => this.out.u32(value));
  }

  /** Formats come before the first subscription and the first log line. */
  format(format: Format): void {
    if (!this.isDefining) throw new Error('ULog definitions must precede data');
    const [first] = format.fields;
    if (first?.type !== 'uint64_t' || first.name !== 'timestamp' || first.count !== undefined) {
      throw new Error(`format ${format.name}: first field must be uint64_t timestamp`);
    }
    this.message(MSG.format, () => this.out.bytes(utf8(formatString(format))));
    this.formats.set(format.name, format);
  }

  /** Numbers rise from 0 in the order of the first subscriptions. */
  subscribe(name: string, multiId = 0): void {
    const format = this.formats.get(name);
    if (!format) throw new Error(`unknown format ${name}`);
    if (this.subscribed.has(name)) return;
    const id = this.subscribed.size;
    this.message(MSG.addLogged, () => {
      this.out.u8(multiId);
      this.out.u16(id);
      this.out.bytes(utf8(name));
    });
    this.subscribed.set(name, { id, format });
    this.isDefining = false;
  }

  /** One value for each field of the format. */
  data(name: string, values: readonly FieldValue[]): void {
    const subscription = this.subscribed.get(name);
    if (!subscription) throw new Error(`not subscribed: ${name}`);
    const { id, format } = subscription;
    if (values.length !== format.fields.length) {
      throw new Error(`${name}: expected ${format.fields.length} values`);
    }
    this.message(MSG.data, () => {
      this.out.u16(id);
      for (let i = 0; i < values.length; i++) this.value(format.fields[i], values[i]);
    });
  }

  tagged(level: number, tag: number, timestampUs: number, text: string): void {
    const line = text.length > MAX_LOG_LENGTH ? `${text.slice(0, MAX_LOG_LENGTH)}…` : text;
    this.message(MSG.loggingTagged, () => {
      this.out.u8(level);
      this.out.u16(tag);
      this.out.u64(timestampUs);
      this.out.bytes(utf8(line));
    });
    this.isDefining = false;
  }

  sync(): void {
    this.message(MSG.sync, () => this.out.bytes(ULOG_SYNC_MAGIC));
  }

  /** Marks records left out before this place. */
  dropout(durationMs: number): void {
    const ms = Math.min(MAX_DROPOUT_MS, Math.max(0, Math.round(durationMs)));
    this.message(MSG.dropout, () => this.out.u16(ms));
  }

  take(): Uint8Array<ArrayBuffer> {
    return this.out.take();
  }

  private info(key: string, writeValue: () => void): void {
    const bytes = utf8(key);
    if (bytes.length > MAX_KEY_BYTES) {
      throw new Error(`ulog: info key is ${bytes.length} bytes, over ${MAX_KEY_BYTES}: ${key}`);
    }
    this.message(MSG.info, () => {
      this.out.u8(bytes.length);
      this.out.bytes(bytes);
      writeValue();
    });
  }

  /** A message that fails leaves nothing behind: half of one would make the rest of the file unreadable. */
  private message(type: number, writePayload: () => void): void {
    const { out } = this;
    const start = out.length;
    try {
      out.u16(0);
      out.u8(type);
      writePayload();
      const size = out.length - start - HEADER_BYTES;
      if (size > MAX_PAYLOAD_BYTES) throw new Error('ULog message too large');
      out.patchU16(start, size);
    } catch (error) {
      out.length = start;
      throw error;
    }
  }

  private value({ type, count }: Field, value: FieldValue): void {
    if (count === undefined) {
      this.out[CODING[type]](Number(value));
    } else if (type === 'char') {
      const text = new Uint8Array(count);
      text.set(utf8(String(value)).subarray(0, count));
      this.out.bytes(text);
    } else {
      const list = value as ArrayLike<number>;
      for (let i = 0; i < count; i++) this.out[CODING[type]](i < list.length ? Number(list[i]) : 0);
    }
  }
}
