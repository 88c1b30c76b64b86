/*
 * Checks the time limits and loss reports of NativeTransport against the in-memory fake of
 * vehicleLink. A test scripts the fake's connect or transact, emits link states, and reads the
 * recorded requests or the collected loss reasons.
 */
import { beforeEach, expect, test } from 'vitest';
import { fake } from '../../platform/modules/vehicleLink.memory';
import { NativeTransport } from './nativeTransport';

beforeEach(() => fake.reset());

const gatt = { service: 'FFF0', notify: 'FFF1', write: 'FFF2' };

function open() {
  const transport = new NativeTransport('ble:1', 'spp', { gatt });
  const losses: string[] = [];
  transport.onLinkLost(reason => losses.push(reason));
  return { transport, losses };
}

test('limits only the first plain connect', async () => {
  const { transport } = open();
  fake.onConnect = async () => {
    throw new Error('out of reach');
  };
  await expect(transport.connect()).rejects.toThrow('out of reach');
  await expect(transport.connect({ wait: true })).rejects.toThrow();
  fake.onConnect = async () => ({ gattDump: [], deviceInfo: {}, protocol: null });
  await transport.connect();
  await transport.connect();
  // Two failures do not count as a first success, so the third attempt is limited again; the
  // second has no limit because of wait, the fourth because the third succeeded.
  expect(fake.connectRequests.map(({ timeoutMs }) => timeoutMs)).toEqual([15_000, 0, 15_000, 0]);
  expect(fake.connectRequests[0]).toMatchObject({
    id: 'ble:1',
    transport: 'spp',
    preferred: ['FFF0', 'FFF1', 'FFF2'],
  });
  // Four connects share one listener, as a failed attempt keeps its subscriptions for the next.
  expect(fake.listeners('onLinkState')).toBe(1);
});

test('tells a loss once, and none that it caused itself', async () => {
  const { transport, losses } = open();
  await transport.connect();
  fake.onTransact = async () => {
    throw Object.assign(new Error(''), { code: 'not-connected' });
  };
  await expect(transport.exchange('ATI', 100)).rejects.toMatchObject({ code: 'not-connected' });
  fake.emit('onLinkState', { state: 'disconnected', reason: 'late' });
  // The error's message is empty, so its code becomes the reason. The later event reports the same
  // drop and is ignored.
  expect(losses).toEqual(['not-connected']);

  await transport.connect();
  fake.emit('onLinkState', { state: 'connecting' });
  fake.emit('onLinkState', { state: 'disconnected' });
  expect(losses).toEqual(['not-connected', 'disconnected']);

  await transport.connect();
  const closing = transport.disconnect();
  // Sent before disconnect() is awaited: its part up to the first await has already run.
  fake.emit('onLinkState', { state: 'disconnected' });
  await closing;
  expect(losses).toHaveLength(2);
});
