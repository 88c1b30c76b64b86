import { start } from './platform/start';

start({
  // Settings of services and what comes with a map; then what is searched for roads and places.
  readAtOnce: { texts: /\.json$/, tables: /\.(graph|search)\.bin$/ },
  meanwhile() {
    // The largest services only compute: they read nothing while they load.
    require('./services/position/navigatorService');
    require('./services/routing/routeService');
    require('./vehicle/link/vehicleLinkCore');
    require('./vehicle/can/canWheelSpeed');
    require('./triplog/tripRecorder');
  },
}).then(() => {
  // Everything else of the app reads files and settings while it loads, so it must load after the start.
  require('./services/runtime/launchServices');
  require('./car/launchCarScreen');
  require('expo-router/entry');
});
