/**
 * Keeps what the next page needs before it can read any file. The script in the page's head reads it there; a write
 * that a killed browser loses does no harm.
 */
export function remember(name: 'language' | 'scheme', value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(name);
    else localStorage.setItem(name, value);
  } catch (error) {
    console.warn('not remembered for the next start', error);
  }
}
