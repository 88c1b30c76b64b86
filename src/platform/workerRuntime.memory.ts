import { Emitter } from './emitter';
import { call } from './files.memory';
import { type GraphBytesReader, graphReader } from './store/graphReader';
import type { Runtime, RuntimeSide } from './workerRuntime';

/** One direction. Messages that nobody listens to yet wait. */
function pipe() {
  const listeners = new Emitter<[unknown]>();
  const waiting: unknown[] = [];
  const deliver = () => {
    while (listeners.size > 0 && waiting.length > 0) listeners.emit(waiting.shift());
  };
  return {
    post(message: unknown) {
      waiting.push(structuredClone(message));
      setTimeout(deliver, 0);
    },
    // biome-ignore lint/suspicious/noExplicitAny: each runtime has a protocol of its own
    listen(listener: (message: any) => void) {
      const unsubscribe = listeners.on(listener);
      setTimeout(deliver, 0);
      return unsubscribe;
    },
  };
}

let toRuntime = pipe();
let toMain = pipe();
let failed = new Emitter<[string]>();

/** Both runtimes share the test's thread: import the worker's file, and it answers. */
export const fake = {
  /** Ends the runtime as an error that escapes from it does. */
  fail(reason: string) {
    const told = failed;
    fake.reset();
    told.emit(reason);
  },
  reset() {
    toRuntime = pipe();
    toMain = pipe();
    failed = new Emitter();
  },
};

export function startRuntime(_name: 'nav', _create: () => Worker): Runtime {
  return { post: toRuntime.post, onMessage: toMain.listen, onFailure: failed.on };
}

export async function runtimeSide(): Promise<RuntimeSide> {
  const bytes: GraphBytesReader = graphReader(call);
  return { post: toMain.post, onMessage: toRuntime.listen, bytes };
}
