import { isFlag, isListOf, isNumber, isRecord, isRecordOf, orNull } from '../../../platform/records';
import type { CanSurvey } from '../../monitor/collector';
import { type IdBits, type IdSlice, inSlice } from '../../monitor/idSlice';
import { type FoundSpeed, isFoundSpeed } from '../profiles/foundSpeed';

/** What is remembered of a car whose speed message has to be found. */
export interface DiscoveryRecord {
  /** Blocks of ids still to survey, the next first. */
  slices: IdSlice[];
  /** Frames per second of the ids worth trying, under the id in hex. */
  hz: Record<string, number>;
  /** Ids heard in this survey, those of diagnosis left out. */
  heard: number;
  /** The ids to try, the busiest first; empty until the survey is complete. */
  candidates: number[];
  tried: number[];
  found: FoundSpeed | null;
  /** An earlier find that proved right, in case the present one does not. */
  proven?: FoundSpeed | null;
  /** All were tried, and none carries the speed. */
  done: boolean;
  /** Whole surveys that heard nothing. */
  emptySurveys?: number;
}

export const isDiscoveryRecord = isRecordOf({
  slices: isListOf(isRecordOf({ prefix: isNumber, bits: isNumber })),
  hz: isRecord,
  candidates: isListOf(isNumber),
  tried: isListOf(isNumber),
  found: orNull(isFoundSpeed),
  proven: proven => proven === undefined || orNull(isFoundSpeed)(proven),
  done: isFlag,
});

const FIRST_BITS = 3;
/** From this share of the link's capacity on, frames of the slice may have been lost. */
const BUSY_SHARE = 0.8;
/** Wheel speeds are sent at least this often. */
const MIN_HZ = 10;
const MAX_CANDIDATES = 45;
const MAX_BATCH = 8;

export function freshRecord(): DiscoveryRecord {
  return { slices: allIds(), hz: {}, heard: 0, candidates: [], tried: [], found: null, done: false };
}

/** Early versions gave up on a silent bus at once: such a car deserves a new survey. */
export function isOutdated({ done, found, candidates, heard }: Partial<DiscoveryRecord>): boolean {
  return done === true && !found && candidates?.length === 0 && heard === undefined;
}

export function allIds(): IdSlice[] {
  return Array.from({ length: 2 ** FIRST_BITS }, (_, prefix) => ({ prefix, bits: FIRST_BITS }));
}

/** The record after its first slice was listened to. A slice too busy to be heard whole is cut in halves instead. */
export function afterSlice(record: DiscoveryRecord, survey: CanSurvey, capacity: number): DiscoveryRecord {
  const [slice, ...rest] = record.slices;
  const idBits: IdBits = survey.idDigits === 3 ? 11 : 29;
  const ids = survey.ids.filter(({ id }) => inSlice(id, slice, idBits));
  const totalHz = ids.reduce((sum, { hz }) => sum + hz, 0);
  const isBusy = survey.bufferFull > 0 || totalHz >= BUSY_SHARE * capacity;
  if (isBusy && ids.length > 1 && slice.bits < idBits) {
    const halves = [0, 1].map(half => ({ prefix: slice.prefix * 2 + half, bits: slice.bits + 1 }));
    return { ...record, slices: [...halves, ...rest] };
  }
  const broadcast = ids.filter(({ id }) => !isDiagnostic(id, idBits));
  const worthTrying = broadcast.filter(({ hz, lengths }) => hz >= MIN_HZ && lengths.some(len => len >= 2));
  const rates = worthTrying.map(({ id, hz }) => [id.toString(16), Math.round(hz * 10) / 10]);
  return {
    ...record,
    slices: rest,
    hz: { ...record.hz, ...Object.fromEntries(rates) },
    heard: record.heard + broadcast.length,
  };
}

/** Ids of questions to the ECUs and their answers. */
function isDiagnostic(id: number, idBits: IdBits): boolean {
  if (idBits === 11) return id >= 0x700;
  const kind = (id >> 16) & 0xff;
  return kind === 0xda || kind === 0xdb;
}

export function candidatesOf({ hz }: DiscoveryRecord): number[] {
  return Object.entries(hz)
    .map(([id, rate]) => ({ id: Number.parseInt(id, 16), rate }))
    .sort((a, b) => b.rate - a.rate || a.id - b.id)
    .slice(0, MAX_CANDIDATES)
    .map(({ id }) => id);
}

/** The next ids to listen to together: as many as the link carries, and at least one while any is left. */
export function nextBatch({ candidates, tried, hz }: DiscoveryRecord, capacity: number): number[] {
  const batch: number[] = [];
  let totalHz = 0;
  for (const id of candidates) {
    if (tried.includes(id) || batch.length === MAX_BATCH) continue;
    const rate = hz[id.toString(16)] ?? capacity;
    if (batch.length > 0 && totalHz + rate > capacity) continue;
    batch.push(id);
    totalHz += rate;
  }
  return batch;
}
