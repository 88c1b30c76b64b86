/** After each try that brought nothing new; the last one again and again. */
const DELAYS_MS = [5_000, 30_000, 120_000, 600_000, 1_800_000];

/** When an interrupted download tries again by itself: soon while each try brings more of it, ever more rarely otherwise. */
export class DownloadRetries {
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Since the download last got on. */
  private tries = 0;
  /** A server that sends a file from its start each time must not count as getting on, or it costs a data plan. */
  private mostArrived = 0;

  /** The download got on until now, so this failure is news. */
  get isFirst(): boolean {
    return this.tries === 0;
  }

  /** Something that the last failures may have come from is another now. */
  startOver(): void {
    this.tries = 0;
  }

  /** Another download begins. */
  forget(): void {
    this.tries = 0;
    this.mostArrived = 0;
  }

  /** A failure with so many bytes of the whole download on the disk. */
  failedAt(arrivedBytes: number): void {
    if (arrivedBytes > this.mostArrived) this.tries = 0;
    this.mostArrived = Math.max(arrivedBytes, this.mostArrived);
  }

  schedule(tryAgain: () => void): void {
    this.cancel();
    this.timer = setTimeout(() => {
      this.tries += 1;
      tryAgain();
    }, DELAYS_MS[this.tries] ?? DELAYS_MS.at(-1));
  }

  cancel(): void {
    clearTimeout(this.timer);
  }
}
