import type { ByteReader } from './fileSource';
import type { NavigatorLink, NavMessage, NavReply } from './protocol';
import { NavigatorRemote } from './remote';

/** The worker's protocol without a worker: everything is copied as on the way to one, and answered at once. */
export function inProcessLink(bytes: ByteReader): NavigatorLink {
  const listeners: ((reply: NavReply) => void)[] = [];
  const queue: NavMessage[] = [];
  let busy = false;
  const remote = new NavigatorRemote({
    bytes,
    reply(reply) {
      const copy = structuredClone(reply);
      for (const listener of listeners) listener(copy);
    },
  });
  return {
    post(message) {
      queue.push(structuredClone(message));
      if (busy) return;
      busy = true;
      try {
        for (let next = queue.shift(); next; next = queue.shift()) remote.receive(next);
      } finally {
        busy = false;
      }
    },
    onReply: listener => listeners.push(listener),
  };
}
