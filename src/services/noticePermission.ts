import { device } from '../platform/device';

/** Whether the driver has to allow notices first: Android asks since version 13, which is API level 33. */
export function noticesNeedPermission(): boolean {
  return (device.apiLevel ?? 0) >= 33;
}
