import type { SignalTuple } from '../src/vehicle/can/profiles/signalCodec';
import type { DbcMessage } from '../src/vehicle/can/profiles/signalDatabase';

/** What a DBC file says of its messages; the rest of the file is passed over. */
export interface DbcFile {
  messages: Map<string, DbcMessage>;
  /** The labels of a signal's raw values, or nothing when the file has none. */
  labels(messageId: number, signal: string): Record<string, string> | undefined;
}

const MESSAGE = /^BO_ (\d+) (\w+) *: *(\d+) /;
/** Multiplexed signals carry an M or m and a number between name and colon. */
const SIGNAL = /^\s+SG_ (\w+)(?: +[mM]\w*)? *: *(\d+)\|(\d+)@([01])([+-]) *\(([^,]+),([^)]+)\)/;
const LABELS = /^VAL_ (\d+) (\w+) (.*)$/;
const LABEL = /(-?\d+) +"([^"]*)"/g;

export function readDbc(text: string): DbcFile {
  const messages = new Map<string, DbcMessage>();
  const labels = new Map<string, Record<string, string>>();
  let message: DbcMessage | null = null;
  text.split(/\r?\n/).forEach((line, i) => {
    const signal = SIGNAL.exec(line);
    if (signal) {
      const [, name, start, size, order, sign, factor, offset] = signal;
      const tuple = [start, size, order, sign === '-' ? 1 : 0, factor, offset].map(Number) as SignalTuple;
      if (!message || tuple.some(Number.isNaN)) throw new Error(`line ${i + 1} is no signal of a message`);
      message.sigs[name] ??= tuple;
      return;
    }
    const start = MESSAGE.exec(line);
    if (start) {
      const [, id, name, size] = start;
      message = { id: Number(id), size: Number(size), sigs: {} };
      messages.set(name, message);
      return;
    }
    const values = LABELS.exec(line);
    if (!values) return;
    const [, id, signalName, pairs] = values;
    labels.set(
      `${id} ${signalName}`,
      Object.fromEntries([...pairs.matchAll(LABEL)].map(([, raw, label]) => [raw, label])),
    );
  });
  return { messages, labels: (id, name) => labels.get(`${id} ${name}`) };
}
