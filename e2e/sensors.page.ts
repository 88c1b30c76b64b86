// The phone's sensors, over the browser's real ones.
import { sensorCapture } from '../src/platform/modules/sensorCapture';
import { location } from '../src/platform/permissions';

const heard = { fixes: [] as object[], errors: 0, permissions: 0, rows: [] as number[][] };
sensorCapture.addListener('onGnss', fix => heard.fixes.push(fix));
sensorCapture.addListener('onGnssError', () => heard.errors++);
sensorCapture.addListener('onImuBatch', ({ motion }) => {
  for (let at = 0; at < motion.length; at += 14) heard.rows.push(motion.slice(at, at + 14));
});

location.onChange(() => heard.permissions++);

const phone = { sensorCapture, heard };

declare global {
  var sensors: typeof phone;
}
globalThis.sensors = phone;
