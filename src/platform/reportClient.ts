/** What the app uses of the report service's client. The bundler keeps this alone, a fourteenth of the whole. */
export {
  addBreadcrumb,
  captureException,
  captureMessage,
  consoleLoggingIntegration,
  init,
  logger,
  metrics,
  setTags,
} from '@sentry/react';
