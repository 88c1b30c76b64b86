import data from './opendbc/signals.json';
import type { SignalTuple } from './signalCodec';

export interface DbcMessage {
  /** 11-bit CAN identifier. */
  id: number;
  /** Bytes of payload; more than 8 only in CAN FD. */
  size: number;
  sigs: Record<string, SignalTuple>;
}

export interface DbcEntry {
  msgs: Record<string, DbcMessage>;
  /** Labels of raw values, under the names of message and signal joined by a full stop. */
  values?: Record<string, Record<string, string>>;
}

export interface SignalDatabase {
  /** The opendbc commit that the data stands for. */
  opendbc: string;
  dbcs: Record<string, DbcEntry>;
}

/** The messages and signals that the makes table names, as the DBC files of opendbc define them. */
export const SIGNALS = data as unknown as SignalDatabase;

export const OPENDBC_COMMIT = SIGNALS.opendbc;
