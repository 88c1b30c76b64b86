import { sensorCapture } from '../../platform/modules/sensorCapture';
import type { MotionRow } from './sensorRecords';

const STEP_MS = 100;
const ROW_US = 10_000;
const GRAVITY = 9.80665;

/** The motion samples of a phone standing upright and still, for devices without sensors. Returns the end. */
export function startStillPhone(onRows: (rows: MotionRow[]) => void): () => void {
  let lastUs = sensorCapture.nowUs();
  const timer = setInterval(() => {
    const rows: MotionRow[] = [];
    for (const nowUs = sensorCapture.nowUs(); lastUs + ROW_US <= nowUs; ) {
      lastUs += ROW_US;
      rows.push({
        timestampUs: lastUs,
        gyro: [0, 0, 0],
        userAccel: [0, 0, 0],
        gravity: [0, -GRAVITY, 0],
        attitude: [1, 0, 0, 0],
      });
    }
    onRows(rows);
  }, STEP_MS);
  return () => clearInterval(timer);
}
