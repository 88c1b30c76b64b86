/*
 * Describes the app's build, the phone and the developer settings as flat text pairs for the head
 * of a trip file. The phone is read once as the module loads, while settings and link are read on
 * each call, so a head tells what held when it was asked for.
 */
import { build, device } from '../../platform/device';
import { isEmulated, type LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { jsCommit, jsSourceInfo } from '../reports/scriptSource';
import { devSettings } from '../settings/devSettings';
import { nativeBuild } from '../updates/appBuild';
import { waitingUpdateInfo } from '../updates/updateCenter';

/** What a phone is known by in trip files and calibrations. */
export const phone = {
  model: device.modelId ?? device.modelName ?? 'unknown',
  os: `${device.os.toLowerCase()} ${device.osVersion ?? ''}`.trim(),
};

/** The head of a trip file that begins now. */
export function appInfo(link: Pick<LinkSnapshot, 'activeDeviceId'>): Record<string, string> {
  // wheelYaw counts only together with wheelSpeed: with wheelYaw on and wheelSpeed off,
  // nav_wheel_yaw is 'off'. For a car that is not emulated, nav_wheel_exact is left out
  // altogether, not set to 'off'.
  const { phoneOnly, wheelSpeed, wheelYaw, positionShare } = devSettings.get();
  return {
    sys_name: 'Vurov',
    ver_sw: `${build.version ?? '?'} (${nativeBuild() ?? 'dev'} ${jsCommit() ?? 'dev'})`,
    ...jsSourceInfo(),
    ...waitingUpdateInfo(),
    sys_hw: phone.model,
    sys_os_ver: phone.os,
    nav_mapmatch_loop: 'closed',
    nav_phone_only: onOff(phoneOnly),
    can_shadow: wheelSpeed ? 'auto' : 'off',
    can_primary: onOff(wheelSpeed),
    nav_wheel_yaw: onOff(wheelSpeed && wheelYaw),
    ...(isEmulated(link) && { nav_wheel_exact: 'on' }),
    position_share: onOff(positionShare),
  };
}

const onOff = (on: boolean) => (on ? 'on' : 'off');
