/**
 * What is imported after this file gets the in-memory twins of the platform's modules, as unit tests do: `sound.memory.ts` in the
 * place of `sound.ts`.
 */
import Module from 'node:module';

type Resolve = (request: string, ...from: unknown[]) => string;

const loader = Module as unknown as { _resolveFilename: Resolve };
const resolve = loader._resolveFilename;

loader._resolveFilename = (request, ...from) => {
  if (!request.startsWith('.')) return resolve(request, ...from);
  try {
    return resolve(`${request}.memory`, ...from);
  } catch {
    return resolve(request, ...from);
  }
};
