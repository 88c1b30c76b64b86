import { NavigatorRemote } from '../../nav/mapmatch/host/remote';
import { runtimeSide } from '../../platform/workerRuntime';

declare global {
  /** For a look inside while debugging. */
  var __navRemote: NavigatorRemote | undefined;
}

/** The second script runtime: everything of the navigator happens here, away from services and screens. */
runtimeSide().then(({ post, onMessage, bytes }) => {
  const remote = new NavigatorRemote({ bytes, reply: post });
  globalThis.__navRemote = remote;
  onMessage(message => remote.receive(message));
});
