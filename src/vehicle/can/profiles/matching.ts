import type { CanProfile } from './carProfile';
import { MAKES, makeForVin } from './makes';
import { resolveProfile } from './resolver';

let table: CanProfile[] | null = null;

/** The profiles of the makes table: one for each DBC file. */
export function allProfiles(): CanProfile[] {
  table ??= MAKES.flatMap(({ make, mappings }) =>
    mappings.flatMap(mapping => mapping.dbcs.map(dbc => resolveProfile(make, mapping, dbc))),
  );
  return table;
}

export function profileByKey(key: string): CanProfile | null {
  return allProfiles().find(profile => profile.key === key) ?? null;
}

/** How often an id was heard, and with which data length mostly. */
export interface SeenId {
  frames: number;
  len: number;
}

export function seenIds(frames: { id: number; data: ArrayLike<number> }[]): Map<number, SeenId> {
  const counts = new Map<number, Map<number, number>>();
  for (const { id, data } of frames) {
    const lengths = counts.get(id) ?? new Map<number, number>();
    counts.set(id, lengths.set(data.length, (lengths.get(data.length) ?? 0) + 1));
  }
  return new Map(
    [...counts].map(([id, lengths]) => {
      let [len, most, frames] = [0, 0, 0];
      for (const [length, count] of lengths) {
        frames += count;
        if (count > most) [len, most] = [length, count];
      }
      return [id, { frames, len }];
    }),
  );
}

export interface ProfileMatch {
  profile: CanProfile;
  /** Share of the profile's messages that were heard as the profile expects them. */
  score: number;
  seen: number;
  heard: number;
  /** A message with the speed was among them. */
  speed: boolean;
}

export interface MatchRequest {
  seen: Map<number, SeenId>;
  vin: string | null;
  /** The ids that could be heard; null: all. */
  listened: Set<number> | null;
  /** Profiles that are tried ahead of the table's. */
  extra?: CanProfile[];
}

/** The profiles that fit what was heard of a car's bus, the best first. */
export function matchProfiles({ seen, vin, listened, extra = [] }: MatchRequest): ProfileMatch[] {
  const make = makeForVin(vin);
  const matches: ProfileMatch[] = [];
  for (const profile of [...extra, ...allProfiles()]) {
    if (make !== null && profile.make !== make) continue;
    const { ids, speedIds } = profile;
    // Another car may use the same id for something else: then the length differs, as a rule.
    const fits = (id: number) => seen.get(id)?.len === ids.get(id)?.size;
    const expected = [...ids.keys()].filter(id => !listened || listened.has(id));
    const count = expected.filter(fits).length;
    if (count === 0) continue;
    const score = count / expected.length;
    matches.push({ profile, score, seen: count, heard: expected.length, speed: speedIds.some(fits) });
  }
  return matches.sort((a, b) => Number(b.speed) - Number(a.speed) || b.score - a.score || b.seen - a.seen);
}

/** The best profile whose speed was heard. */
export function speedProfile(request: MatchRequest): CanProfile | null {
  return matchProfiles(request).find(({ speed }) => speed)?.profile ?? null;
}
