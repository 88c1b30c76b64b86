import type { Heading } from './compass';
import { Emitter } from './emitter';
import { PlatformError } from './errors';

export type { Heading };

const headings = new Emitter<[Heading]>();
let exists = true;

export async function watchHeading(listener: (heading: Heading) => void): Promise<{ remove(): void }> {
  if (!exists) throw new PlatformError('unavailable', 'this device has no compass');
  return { remove: headings.on(listener) };
}

export const fake = {
  turn(heading: Partial<Heading>): void {
    headings.emit({ trueHeading: -1, magneticHeading: -1, accuracy: -1, ...heading });
  },
  watchers: () => headings.size,
  setExists(on: boolean): void {
    exists = on;
  },
  reset(): void {
    exists = true;
  },
};
