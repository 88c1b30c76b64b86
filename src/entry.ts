import { start } from './platform/start';

start().then(() => {
  // Everything else of the app reads files and settings while it loads, so it must load after the start.
  require('./services/runtime/launch');
  require('expo-router/entry');
});
