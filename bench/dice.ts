import { Rng } from '../src/nav/mapmatch/particles/rng';

export class Dice extends Rng {
  hits(chance: number): boolean {
    return this.uniform() < chance;
  }

  between(least: number, most: number): number {
    return least + (most - least) * this.uniform();
  }

  oneOf<Face>(...faces: Face[]): Face {
    return faces[this.index(faces.length)];
  }
}
