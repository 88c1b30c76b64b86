import { applyDevSettings } from '../../settings/devSettings';
import type { NavigatorService } from '../navigatorService';

const ignore = () => {};

/** Switches a new service as the app's start does: what is measured in another mode says nothing of the app. */
export function asInTheApp(position: NavigatorService): NavigatorService {
  const can = { start: ignore, stop: ignore, forgetFailures: ignore };
  applyDevSettings({ position, can, link: { setRpmPeriods: ignore } });
  return position;
}
