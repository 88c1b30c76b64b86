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
  const pageAt = keptPages(maxPages, number => {
    const start = number * pageBytes;
    return source.read(start, Math.min(pageBytes, source.size - start));
  });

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

/** Reads pages by their number, and keeps those used last. */
export function keptPages<Page extends object>(
  maxPages: number,
  read: (number: number) => Page,
): (number: number) => Page {
  /** The one used last at the end. */
  const pages = new Map<number, Page>();
  let last: Page | null = null;
  let lastNumber = -1;
  return number => {
    if (last && number === lastNumber) return last;
    const page = pages.get(number) ?? read(number);
    pages.delete(number);
    pages.set(number, page);
    if (pages.size > maxPages) pages.delete(pages.keys().next().value!);
    last = page;
    lastNumber = number;
    return page;
  };
}
