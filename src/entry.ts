import { start } from './platform/start';

start(() => {
  // The largest services only compute: they read nothing while they load.
  require('./services/position/navigatorService');
  require('./services/routing/routeService');
  require('./vehicle/link/vehicleLinkCore');
  require('./vehicle/can/canWheelSpeed');
  require('./triplog/tripRecorder');
}).then(() => {
  // Everything else of the app reads files and settings while it loads, so it must load after the start.
  require('./services/runtime/launchServices');
  require('./car/launchCarScreen');
  require('expo-router/entry');
});
