import type { TripFiles } from './tripFiles';
import type { TripIndex } from './tripIndex';
import { distanceInFile } from './tripWay';

/** Reads from their files how far those trips went that the app's end cut off before it could tell. */
export class CutOffTrips {
  private isReading = false;
  /** One look at a trip is enough for a run of the app. */
  private readonly seen = new Set<string>();

  constructor(
    private readonly files: Pick<TripFiles, 'blocks'>,
    private readonly index: TripIndex,
  ) {}

  /** One trip after the other, without holding up the app. */
  async measure({ isOpen, onMeasured }: { isOpen(id: string): boolean; onMeasured(): void }): Promise<void> {
    if (this.isReading) return;
    this.isReading = true;
    for (const { id, fileName, complete, distanceM } of this.index.trips) {
      if (complete || distanceM > 0 || isOpen(id) || this.seen.has(id)) continue;
      this.seen.add(id);
      try {
        this.index.measured(id, await distanceInFile(this.files.blocks(fileName)));
        onMeasured();
      } catch (error) {
        console.warn(`the way of ${fileName} is not known`, error);
      }
    }
    this.isReading = false;
  }
}
