import { runtimeSide } from '../src/platform/workerRuntime';

/** Answers with the message and, when that names a file, with its first bytes. "fail" is one too many. */
runtimeSide().then(({ post, onMessage, bytes }) => {
  onMessage(async message => {
    if (message === 'fail') throw new Error('out of tune');
    if (!message.path) return post(message);
    const file = bytes.open(message.path);
    post({
      size: bytes.size(file),
      first: bytes.read(file, 0, 4),
      end: bytes.read(file, bytes.size(file) - 2, 99),
    });
    bytes.close(file);
  });
});
