import { writeSync } from 'node:fs';
import { createTripFiles } from '../tripFiles';
import { openStorage } from './nodeDisk';
import { createRecorderRig } from './recorderRig';

/*
 * Records one drive after the other into the folder given, a thousand times as fast as real ones, until it is
 * killed. After each second it tells the file and the number of the latest note that a reader must find there.
 */

const [folder, startMs] = process.argv.slice(2);
const { files, settings } = openStorage(folder);
const rig = createRecorderRig({ files: createTripFiles(files), store: settings, startMs: Number(startMs) });
const { recorder, sensors } = rig;
const motion = { gyro: [1, 2, 3], userAccel: [4, 5, 6], gravity: [7, 8, 9], attitude: [1, 0, 0, 0] } as const;
const pause = new Int32Array(new SharedArrayBuffer(4));

for (;;) {
  recorder.manualStart();
  const { fileName } = recorder.getSnapshot().current!;
  for (let second = 0; second < 40; second++) {
    rig.pass(1, () => {
      const rows = Array.from({ length: 50 }, (_, i) => ({ ...motion, timestampUs: rig.now() + i * 20_000 }));
      sensors.imu.emit({ motion: structuredClone(rows) as never, gyro: [], accel: [] });
      recorder.note(String(second));
    });
    writeSync(1, `${fileName} ${second}\n`);
    Atomics.wait(pause, 0, 0, 1);
  }
  recorder.manualStop();
}
