import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { parentPort } from 'node:worker_threads';
import type { ByteReader } from '../fileSource';
import { NavigatorRemote } from '../remote';

const bytes: ByteReader = {
  open: path => openSync(path, 'r'),
  size: handle => fstatSync(handle).size,
  read(handle, offset, length) {
    const buffer = new Uint8Array(length);
    const got = readSync(handle, buffer, 0, length, offset);
    return buffer.buffer.slice(0, got);
  },
  close: closeSync,
};

const remote = new NavigatorRemote({ bytes, reply: reply => parentPort?.postMessage(reply) });
parentPort?.on('message', message => remote.receive(message));
