import { runtimeSide } from '../../src/platform/runtime';

/** Answers with the message and, when that names a file, with its first bytes. */
runtimeSide().then(({ post, onMessage, bytes }) => {
  onMessage(message => {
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
