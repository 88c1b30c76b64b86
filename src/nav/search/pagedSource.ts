import type { ByteSource } from '../mapmatch/graph/byteSource';

/**
 * Serves short reads from pages of the file, of which it keeps those used last. Reading from a browser's file
 * store takes most of a millisecond whatever the length, and a search looks at thousands of short records.
 * What it returns belongs to a page and must not be changed.
 */
export function pagedSource(
  source: ByteSource,
  { pageBytes, maxPages }: { pageBytes: number; maxPages: number },
): ByteSource {
  /** By page number, the one used last at the end. */
  const pages = new Map<number, Uint8Array>();
  let last = { number: -1, page: new Uint8Array() as Uint8Array };

  function pageAt(number: number): Uint8Array {
    if (number === last.number) return last.page;
    const start = number * pageBytes;
    const page = pages.get(number) ?? source.read(start, Math.min(pageBytes, source.size - start));
    pages.delete(number);
    pages.set(number, page);
    if (pages.size > maxPages) pages.delete(pages.keys().next().value!);
    last = { number, page };
    return page;
  }

  return {
    size: source.size,
    read(offset, length) {
      // What is as long as a page is a whole table or a run of it. Behind the end the source gives its own error.
      if (length >= pageBytes || offset + length > source.size) return source.read(offset, length);
      const number = Math.floor(offset / pageBytes);
      const start = offset - number * pageBytes;
      const slice = pageAt(number).subarray(start, start + length);
      if (slice.length === length) return slice;
      const joined = new Uint8Array(length);
      joined.set(slice);
      joined.set(pageAt(number + 1).subarray(0, length - slice.length), slice.length);
      return joined;
    },
    close: () => source.close(),
  };
}
