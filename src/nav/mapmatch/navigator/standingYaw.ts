import { RowQueue } from '../rowQueue';

const T = 0;
const RAD = 1;

/**
 * Holds back what the gyro turns while the car reads 0 km/h. Slow manoeuvring reads 0 too, so the turn may be
 * the car's; or it is a hand that reaches for the phone, which shows only a moment later. Turns wait, enter the
 * track when nothing was wrong, and are forgotten when the phone was handled.
 */
export class StandingYaw {
  /** How far the car turned while reading 0 km/h, clockwise. */
  manoeuvreRad = 0;
  private readonly held = new RowQueue(2);

  constructor(private readonly delayUs: number) {}

  /** The yaw rate that may enter the track in this step. */
  release(tUs: number, dtS: number, rate: number, bias: number): number {
    this.manoeuvreRad -= (rate - bias) * dtS;
    this.held.append();
    this.held.set(this.held.length - 1, T, tUs);
    this.held.set(this.held.length - 1, RAD, (rate - bias) * dtS);
    let released = 0;
    while (this.held.length > 0 && this.held.get(0, T) <= tUs - this.delayUs) released += this.take();
    return bias + released / dtS;
  }

  /** The car drives: everything held enters the track in this step, on top of its own rate. */
  releaseAll(dtS: number, rate: number): number {
    return this.held.length === 0 ? rate : rate + this.takeAll() / dtS;
  }

  /** The phone was handled: what it turned was not the car. */
  forget(): void {
    this.manoeuvreRad += this.takeAll();
  }

  private take(): number {
    const rad = this.held.get(0, RAD);
    this.held.dropFirst();
    return rad;
  }

  private takeAll(): number {
    let sum = 0;
    while (this.held.length > 0) sum += this.take();
    return sum;
  }
}
