import type { FilterOutput } from './filterOutput';
import { Particles } from './particles';

/** The particles, and what holds for all of them. */
export class Cloud {
  p: Particles;
  /** Resampling writes here, then the two stores change places. */
  private spare: Particles;
  isActive = false;
  /** False from a start with unknown heading until the car was found on one road. */
  isResolved = true;
  /** The cloud summed up; null since it changed. */
  output: FilterOutput | null = null;

  constructor(size: number) {
    this.p = new Particles(size);
    this.spare = new Particles(size);
  }

  /** A start fills the particles anew. */
  begin(size: number, { headingKnown }: { headingKnown: boolean }): void {
    if (this.p.size !== size) this.p = new Particles(size);
    if (this.spare.size !== size) this.spare = new Particles(size);
    this.isActive = true;
    this.isResolved = headingKnown;
    this.output = null;
  }

  stop(): void {
    this.isActive = false;
    this.output = null;
  }

  changed(): void {
    this.output = null;
  }

  summedUp(output: FilterOutput): FilterOutput {
    this.output = output;
    return output;
  }

  /** The car is on one road, whatever was unknown at the start. */
  found(): void {
    this.isResolved = true;
  }

  /** Lets `draw` fill a cloud of that size from this one, and goes on with it. */
  redraw(size: number, draw: (source: Particles, target: Particles) => void): void {
    const source = this.p;
    const target = this.spare.size === size ? this.spare : new Particles(size);
    draw(source, target);
    this.p = target;
    this.spare = source;
    this.output = null;
  }
}
