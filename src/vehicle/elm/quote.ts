/**
 * Adapter text for a one-line note. It can hold the car's VIN in hex, so what may leave the phone names only
 * the lines' lengths; the trip log keeps the text.
 */
export type Quote = (raw: string) => string;

export const quoteText: Quote = raw => JSON.stringify(raw.replace(/[\r\n>]+/g, ' ').trim());

/** "2 lines (4, 16)" */
export const quoteShape: Quote = raw => {
  const lengths = raw
    .split(/[\r\n>]+/)
    .map(line => line.trim().length)
    .filter(length => length > 0);
  if (lengths.length === 0) return 'no text';
  return `${lengths.length} ${lengths.length === 1 ? 'line' : 'lines'} (${lengths.join(', ')})`;
};
