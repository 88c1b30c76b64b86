/** Upper-case hex, padded with zeros to the width. */
export function hex(value: number, width = 1): string {
  return value.toString(16).toUpperCase().padStart(width, '0');
}

/** The bytes of a text of hex digits; a last odd digit is ignored. */
export function hexBytes(digits: string): number[] {
  const bytes: number[] = [];
  for (let i = 0; i + 1 < digits.length; i += 2) bytes.push(Number.parseInt(digits.slice(i, i + 2), 16));
  return bytes;
}
