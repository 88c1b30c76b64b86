const WINDOW_US = 5_000_000;

/** How often something comes, over the last five seconds. */
export class RateMeter {
  private timesUs: number[] = [];

  /** `count` things came at that time. */
  add(tUs: number, count = 1): void {
    for (let i = 0; i < count; i++) this.timesUs.push(tUs);
    const start = this.timesUs.findIndex(time => time >= tUs - WINDOW_US);
    if (start > 0) this.timesUs.splice(0, start);
  }

  hz(): number {
    const spanUs = this.timesUs.length < 2 ? 0 : this.timesUs.at(-1)! - this.timesUs[0];
    return spanUs > 0 ? ((this.timesUs.length - 1) * 1_000_000) / spanUs : 0;
  }

  reset(): void {
    this.timesUs = [];
  }
}
