/**
 * Holds what one release of a file gave until another is asked for. A file that was refused is not tried again
 * until then.
 */
export class HeldRelease<Value extends object> {
  private key: string | null = null;
  private value: Value | null = null;

  constructor(private readonly close: (value: Value) => void = () => {}) {}

  /** `open` gives null for a file that it refuses. */
  of<Release extends { key: string }>(
    release: Release | null,
    open: (release: Release) => Value | null,
  ): Value | null {
    const key = release?.key ?? null;
    if (key === this.key) return this.value;
    if (this.value) this.close(this.value);
    this.value = release && open(release);
    this.key = key;
    return this.value;
  }
}
