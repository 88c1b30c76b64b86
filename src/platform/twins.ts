/**
 * No code: the type check fails here when an in-memory twin does not serve exactly what its module serves.
 * A twin adds only `fake` and what other twins need.
 */
type Serves<Module, Twin extends Module> = Twin;

export type Twins = [
  Serves<typeof import('./appState'), typeof import('./appState.memory')>,
  Serves<typeof import('./awake'), typeof import('./awake.memory')>,
  Serves<typeof import('./carWindow'), typeof import('./carWindow.memory')>,
  Serves<typeof import('./clock'), typeof import('./clock.memory')>,
  Serves<typeof import('./compass'), typeof import('./compass.memory')>,
  Serves<typeof import('./controls'), typeof import('./controls.memory')>,
  Serves<typeof import('./device'), typeof import('./device.memory')>,
  Serves<typeof import('./dialogs'), typeof import('./dialogs.memory')>,
  Serves<typeof import('./display'), typeof import('./display.memory')>,
  Serves<typeof import('./downloads'), typeof import('./downloads.memory')>,
  Serves<typeof import('./files'), typeof import('./files.memory')>,
  Serves<typeof import('./http'), typeof import('./http.memory')>,
  Serves<Omit<typeof import('./keyValue'), 'openKeyValue'>, typeof import('./keyValue.memory')>,
  Serves<typeof import('./pageLanguage'), typeof import('./pageLanguage.memory')>,
  Serves<typeof import('./map'), typeof import('./map.memory')>,
  Serves<typeof import('./modules/appNotice'), typeof import('./modules/appNotice.memory')>,
  Serves<typeof import('./modules/audioOutput'), typeof import('./modules/audioOutput.memory')>,
  Serves<typeof import('./modules/carScreen'), typeof import('./modules/carScreen.memory')>,
  Serves<typeof import('./modules/graphBytes'), typeof import('./modules/graphBytes.memory')>,
  Serves<typeof import('./modules/positionShare'), typeof import('./modules/positionShare.memory')>,
  Serves<typeof import('./modules/sensorCapture'), typeof import('./modules/sensorCapture.memory')>,
  Serves<typeof import('./modules/vehicleLink'), typeof import('./modules/vehicleLink.memory')>,
  Serves<typeof import('./network'), typeof import('./network.memory')>,
  Serves<typeof import('./permissions'), typeof import('./permissions.memory')>,
  Serves<Pick<typeof import('./problem'), 'showProblem'>, typeof import('./problem.memory')>,
  Serves<typeof import('./reports'), typeof import('./reports.memory')>,
  Serves<typeof import('./workerRuntime'), typeof import('./workerRuntime.memory')>,
  Serves<typeof import('./screens'), typeof import('./screens.memory')>,
  Serves<typeof import('./secure'), typeof import('./secure.memory')>,
  Serves<typeof import('./share'), typeof import('./share.memory')>,
  Serves<typeof import('./sound'), typeof import('./sound.memory')>,
  Serves<typeof import('./start'), typeof import('./start.memory')>,
  Serves<typeof import('./tasks'), typeof import('./tasks.memory')>,
  Serves<Omit<typeof import('./touches'), 'markNew'>, typeof import('./touches.memory')>,
  Serves<Pick<typeof import('./updates'), 'updates'>, typeof import('./updates.memory')>,
];
