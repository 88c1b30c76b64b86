/*
 * Checks how device network states are judged for large downloads, through the one-time questions
 * and the listeners alike, by feeding states into the in-memory network.
 */
import { expect, it } from 'vitest';
import type { NetworkState } from '../../platform/network';
import { fake } from '../../platform/network.memory';
import { currentDownloadNetwork, isUnmetered, onDownloadNetwork, onNetworkChange } from './downloadNetwork';

const wifi: NetworkState = { connected: true, type: 'wifi', expensive: false };

it.each<[string, Partial<NetworkState>, string]>([
  ['Wi-Fi', {}, 'unmetered'],
  ['a cable', { type: 'ethernet' }, 'unmetered'],
  ["another phone's hotspot", { expensive: true }, 'metered'],
  ['a mobile network', { type: 'cellular' }, 'metered'],
  ['a network of unknown kind', { connected: null, type: 'unknown' }, 'metered'],
  ['Wi-Fi that may be connected', { connected: null }, 'unmetered'],
  ['Wi-Fi without a connection', { connected: false }, 'none'],
  ['no network', { connected: null, type: 'none' }, 'none'],
])('judges %s, now and when it changes', async (_, state, kind) => {
  const reports: unknown[] = [];
  // Subscription order fixes the order of the reports: first the kind, then the boolean. Exactly
  // two entries are expected, so subscribing alone must report nothing.
  const stops = [onDownloadNetwork, onNetworkChange].map(follow => follow(report => reports.push(report)));
  fake.set({ ...wifi, ...state });
  const expected = [kind, kind === 'unmetered'];
  expect(reports).toEqual(expected);
  expect([await currentDownloadNetwork(), await isUnmetered()]).toEqual(expected);
  // The fake outlives each row, so a listener left behind would go on receiving the states of
  // later ones.
  for (const stop of stops) stop();
});

it('needs no network for maps that this very device serves', async () => {
  fake.set({ connected: false });
  expect(await currentDownloadNetwork('http://localhost:8080')).toBe('unmetered');
  // The host merely begins with "localhost", so it counts as remote and the missing connection
  // decides.
  expect(await currentDownloadNetwork('https://localhost.example')).toBe('none');
});
