/**
 * No code: the type check fails here when an in-memory twin does not serve exactly what its module serves.
 * A twin adds only `fake` and what other twins need.
 */
type Serves<Module, Twin extends Module> = Twin;

export type Twins = [
  Serves<typeof import('./appState'), typeof import('./appState.memory')>,
  Serves<typeof import('./clock'), typeof import('./clock.memory')>,
  Serves<typeof import('./downloads'), typeof import('./downloads.memory')>,
  Serves<typeof import('./files'), typeof import('./files.memory')>,
  Serves<typeof import('./http'), typeof import('./http.memory')>,
  Serves<Omit<typeof import('./keyValue'), 'openKeyValue'>, typeof import('./keyValue.memory')>,
  Serves<typeof import('./language'), typeof import('./language.memory')>,
  Serves<typeof import('./modules/graphBytes'), typeof import('./modules/graphBytes.memory')>,
  Serves<typeof import('./network'), typeof import('./network.memory')>,
  Serves<Pick<typeof import('./problem'), 'showProblem'>, typeof import('./problem.memory')>,
  Serves<typeof import('./runtime'), typeof import('./runtime.memory')>,
  Serves<typeof import('./secure'), typeof import('./secure.memory')>,
  Serves<typeof import('./start'), typeof import('./start.memory')>,
  Serves<Pick<typeof import('./updates'), 'updates'>, typeof import('./updates.memory')>,
];
