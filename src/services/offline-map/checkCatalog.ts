/**
 * Tests untrusted JSON field by field before its values become file names, sizes and coordinates.
 * Small predicates judge single values and are combined into tables, one per kind of record. The
 * catalog's own check walks these tables and throws at the first field that fails, while nested
 * records and the exported tests only answer true or false, so that readers of saved records can
 * use the same rules.
 */
type Test = (value: unknown) => boolean;

/**
 * Refuses a catalog that could reach files outside the map folder or break those who read it later.
 * Members that are not listed here pass untested.
 */
export function checkCatalog(catalog: Record<string, unknown>): void {
  check(catalog, 'map catalog', { osm_date: isDate, common: Array.isArray, regions: Array.isArray });
  // The cast relies on the check above, which has thrown already unless both members are arrays.
  (catalog.common as unknown[]).forEach((file, i) => {
    check(file, `map catalog, common file ${i}`, { ...ASSET, path: isInnerPath });
  });
  (catalog.regions as unknown[]).forEach((region, i) => {
    check(region, `map catalog, region ${i}`, REGION);
  });
}

function check(record: unknown, where: string, tests: Record<string, Test>): void {
  for (const [field, fits] of Object.entries(tests)) {
    // A null record yields undefined for each field, so a required field fails with a readable
    // message instead of a TypeError.
    const value = (record as Record<string, unknown> | null)?.[field];
    if (fits(value)) continue;
    // JSON.stringify gives undefined for a missing value, which has no slice; String turns it into
    // text first.
    const found = String(JSON.stringify(value)).slice(0, 60);
    throw new Error(`${where}: unusable "${field}": ${found}`);
  }
}

const isText: Test = value => typeof value === 'string' && value !== '';
export const isDate: Test = value => typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value);
/**
 * Zero passes; fractions, negative numbers and anything above 2^53 - 1 fail, as byte counts could
 * no longer be added exactly.
 */
export const isSize: Test = value => Number.isSafeInteger(value) && (value as number) >= 0;
export const isMd5: Test = value => typeof value === 'string' && /^[0-9a-f]{32}$/.test(value);
/** The id begins the names of the region's files. */
const isRegionId: Test = value => typeof value === 'string' && /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(value);

const ASSET = { asset: isText, size: isSize, md5: isMd5 };
const isAsset: Test = value => fitsAll(value, ASSET);

export const isName: Test = value => fitsAll(value, { uk: isText, en: isText });

const isPoint: Test = value =>
  Array.isArray(value) && value.length >= 2 && isDegrees(value[0], 180) && isDegrees(value[1], 90);

export const isBounds: Test = value =>
  Array.isArray(value) && value.length === 4 && isPoint(value.slice(0, 2)) && isPoint(value.slice(2));

export const isOutline: Test = value =>
  Array.isArray(value) && value.every(ring => Array.isArray(ring) && ring.every(isPoint));

const REGION = {
  ...ASSET,
  region: isRegionId,
  name: isName,
  bounds: isBounds,
  outline: orNone(isOutline),
  graph: orNone(isAsset),
  search: orNone(isAsset),
};

export const isRegion: Test = value => fitsAll(value, REGION);

/** A path that stays inside its folder, whether or not somebody decodes its percent-escapes on the way. */
export function isInnerPath(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  try {
    // Both forms must pass: "a/%2E%2E/b" looks harmless as written but decodes to "a/../b". A
    // leading, trailing or double slash leaves an empty part and fails too.
    return [value, decodeURIComponent(value)].every(
      path => !path.includes('\\') && path.split('/').every(part => !['', '.', '..'].includes(part)),
    );
  } catch {
    // A malformed escape such as "%zz" makes decodeURIComponent throw, which counts as a refusal.
    return false;
  }
}

function fitsAll(value: unknown, tests: Record<string, Test>): boolean {
  const record = value as Record<string, unknown> | null | undefined;
  return Object.entries(tests).every(([field, fits]) => fits(record?.[field]));
}

function orNone(test: Test): Test {
  return value => value === undefined || value === null || test(value);
}

function isDegrees(value: unknown, limit: number): boolean {
  return typeof value === 'number' && Math.abs(value) <= limit;
}
