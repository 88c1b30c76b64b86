import { start } from './platform/start';

start({
  // What services keep and what comes with a map; then its roads, its places and its tiles.
  readAtOnce: { texts: /\.json$/, tables: /\.(graph\.bin|search\.bin|pmtiles)$/ },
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
