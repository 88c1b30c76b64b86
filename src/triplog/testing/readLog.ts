import { type MessageInformation, MessageType, ULog } from '@foxglove/ulog';

export interface ReadLog {
  info: Record<string, unknown>;
  /** What was told only later in the file: "key: text". */
  laterInfo: string[];
  /** The rows of each record, in order of time. */
  rows(name: string): Record<string, number | number[]>[];
  /** All log lines: "warning 1: text". */
  lines: string[];
  lastUs: number;
}

const LEVELS: Record<number, string> = { 51: 'error', 52: 'warning', 54: 'info' };

/** Reads a trip file with a reader that knows nothing of this app. */
export async function readLog(bytes: Uint8Array): Promise<ReadLog> {
  const log = new ULog({
    open: async () => bytes.length,
    // The reader takes a block's memory from its first byte on.
    read: async (offset, length) => new Uint8Array(bytes.subarray(offset, offset + length)),
    size: () => bytes.length,
  });
  await log.open();
  const rows = new Map<string, Record<string, number | number[]>[]>();
  const lines: string[] = [];
  const laterInfo: string[] = [];
  for await (const message of log.readMessages()) {
    if (message.type === MessageType.LogTagged) {
      const { tag, message: text } = message;
      lines.push(`${LEVELS[message.logLevel]} ${tag}: ${text}`);
    } else if (message.type === MessageType.Data) {
      const { name } = log.subscriptions.get(message.msgId)!;
      if (!rows.has(name)) rows.set(name, []);
      const fields = Object.entries(message.value).map(([field, value]) => [field, plain(value)]);
      rows.get(name)!.push(Object.fromEntries(fields));
    } else if ((message.type as MessageType) === MessageType.Information) {
      const { key, value } = message as unknown as MessageInformation;
      laterInfo.push(`${key.split(' ')[1]}: ${new TextDecoder().decode(value)}`);
    }
  }
  return {
    info: Object.fromEntries(log.header!.information),
    laterInfo,
    rows: name => rows.get(name) ?? [],
    lines,
    lastUs: Number(log.timeRange()?.[1] ?? 0),
  };
}

function plain(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(plain);
  return typeof value === 'bigint' ? Number(value) : value;
}

/** The messages as they stand in the file: a letter and the payload. A cut one at the end is left out. */
export function messagesIn(bytes: Uint8Array): { type: string; payload: Uint8Array }[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const messages: { type: string; payload: Uint8Array }[] = [];
  for (let at = 16; at + 3 <= bytes.length; ) {
    const end = at + 3 + view.getUint16(at, true);
    if (end > bytes.length) break;
    messages.push({ type: String.fromCharCode(bytes[at + 2]), payload: bytes.subarray(at + 3, end) });
    at = end;
  }
  return messages;
}
