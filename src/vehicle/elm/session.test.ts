/*
 * Drives the session one answer at a time to pin down who gets the adapter next and what each
 * outcome leaves behind. The fake transport notes each command in `sent` and holds its promise
 * open until `reply` settles it, so a test can queue work, look at the state in mid-flight and
 * then go on. Monitor tests log into the same array, which puts starts, stops and commands in one
 * order.
 */
import { expect, test } from 'vitest';
import type { LinkTransport, TransportReply } from '../adapters/linkTransport';
import { yieldMacrotask } from '../linkClock';
import { VirtualClock } from '../virtualClock';
import { Priority } from './exchange';
import { Elm327Session, type IdleMonitor } from './session';

/** A transport whose answers come when the test says so. */
async function manualTransport() {
  const sent: string[] = [];
  let answer: (reply: Partial<TransportReply> | Error) => void = () => {};
  const transport: LinkTransport = {
    kind: 'test',
    connect: async () => ({}),
    disconnect: async () => {},
    exchange: (command, timeoutMs) => {
      // Shows the time-out of a bare line end, which tells the session's flush (500) from an
      // ordinary empty command (2000 by default).
      sent.push(command || `<empty ${timeoutMs}>`);
      return new Promise((resolve, reject) => {
        answer = reply => {
          if (reply instanceof Error) reject(reply);
          else resolve({ raw: 'OK\r\r>', status: 'ok', txUs: 1, rxUs: 2, ...reply });
        };
      });
    },
    // Nothing is ever reported here, so the session finds the line quiet after the first of its
    // four tries.
    onUnsolicited: () => () => {},
    onLinkLost: () => () => {},
  };
  /** Answers the command in flight and lets the session go on. */
  const reply = async (given: Partial<TransportReply> | Error = {}) => {
    // The session awaits the stopping of monitors before it sends, so `answer` belongs to a new
    // command only after a turn; sooner, it would settle the previous promise again, to no effect.
    await turn();
    answer(given);
    await turn();
  };
  const session = new Elm327Session(transport, new VirtualClock());
  // It trusts the line only after the first answer.
  const first = session.send('');
  await reply();
  await first;
  sent.length = 0;
  return { session, sent, reply };
}

const turn = () => new Promise<void>(resolve => yieldMacrotask(resolve));

test('serves by priority, then by age, and a lock before later commands of its priority', async () => {
  const { session, sent, reply } = await manualTransport();
  void session.send('first');
  void session.send('speed', { priority: Priority.Speed });
  void session.send('control');
  const locked = session.exclusive(async send => {
    await send('locked 1');
    await send('locked 2');
  });
  void session.send('rpm', { priority: Priority.Rpm });
  void session.send('late control');
  // Seven commands need seven answers. "locked 2" goes ahead of "late control" although queued
  // later, since only the lock holder's commands are served until the body settles.
  for (let i = 0; i < 7; i++) await reply();
  await locked;
  expect(sent).toEqual(['first', 'control', 'locked 1', 'locked 2', 'late control', 'rpm', 'speed']);
});

test('a time-out is a record, told after the line was flushed', async () => {
  const { session, sent, reply } = await manualTransport();
  const records: string[] = [];
  session.exchanges.on(({ command, status }) => records.push(`${command} ${status}`));
  const answer = session.send('010D');
  await reply({ status: 'timeout', raw: '41 0' });
  // The record waits for the flush: the bare line end is out, and no listener has heard of the
  // time-out yet.
  expect([sent.at(-1), records]).toEqual(['<empty 500>', []]);
  await reply();
  expect(await answer).toMatchObject({ status: 'timeout', lines: [], raw: '41 0' });
  expect(records).toEqual(['010D timeout']);
});

test('a failed transport fails one command; a failed body frees the lock', async () => {
  const { session, reply } = await manualTransport();
  const failed = session.send('010D');
  const next = session.exclusive(async () => {
    throw new Error('body');
  });
  const after = session.send('ATI');
  const outcomes = Promise.allSettled([failed, next, after]);
  await reply(new Error('link-lost'));
  await reply();
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled']);
});

test('close refuses what waits, lets the command in flight end, and leaves the transport alone', async () => {
  const { session, sent, reply } = await manualTransport();
  const inFlight = session.send('010D');
  // Lets the command reach the transport; a close before that would have it refused as well.
  await turn();
  const waiting = Promise.allSettled([session.send('010C'), session.exclusive(async () => {})]);
  session.close();
  for (const outcome of await waiting) {
    expect(outcome).toMatchObject({ reason: { message: 'ELM327 session closed' } });
  }
  // The time-out calls for a flush, but a closed session sends nothing more, so `sent` ends with
  // one command.
  await reply({ status: 'timeout', raw: '' });
  expect(await inFlight).toMatchObject({ status: 'timeout' });
  await expect(session.send('late')).rejects.toThrow('ELM327 session closed');
  expect(sent).toEqual(['010D']);
});

function loggingMonitor(name: string, log: string[]): IdleMonitor {
  const monitor = {
    running: false,
    wanted: () => true,
    async start() {
      monitor.running = true;
      log.push(`${name} starts`);
    },
    async stop() {
      monitor.running = false;
      log.push(`${name} stops`);
    },
  };
  return monitor;
}

test('the monitor gets the adapter only when nothing else wants it', async () => {
  const { session, sent: log, reply } = await manualTransport();
  session.setIdleMonitor(loggingMonitor('A', log));
  await turn();
  // The next command is queued by the code that runs on after the first: no start in between.
  void session.send('one').then(() => session.send('two'));
  await turn();
  await reply();
  await reply();
  await turn();
  // A still runs when B replaces it, so it is kept aside and stopped only ahead of the next
  // command, before B.
  session.setIdleMonitor(loggingMonitor('B', log));
  await turn();
  void session.send('three');
  await turn();
  expect(log).toEqual([
    'A starts',
    'A stops',
    'one',
    'two',
    'A starts',
    'B starts',
    'A stops',
    'B stops',
    'three',
  ]);
});

test('the monitor starts only when no answer is still to come', async () => {
  const { session, sent: log, reply } = await manualTransport();
  void session.send('010D');
  await turn();
  session.setIdleMonitor(loggingMonitor('A', log));
  // The first silence is that of 010D, the second that of its flush, the third that of the flush
  // tried before a monitor start. As that fails too, another goes out: three in all.
  for (let silences = 0; silences < 3; silences++) {
    await reply({ status: 'timeout', raw: '' });
    await turn();
  }
  expect(log).toEqual(['010D', '<empty 500>', '<empty 500>', '<empty 500>']);
  await reply();
  await turn();
  expect(log.at(-1)).toBe('A starts');
});
