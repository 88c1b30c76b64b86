// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { driveWith } from '../../devtools/emulator/linkRig';
import type { AdapterStatus } from '../../services/navigation/adapterStatus';
import type { ShownPosition } from '../../services/position/shownPosition';
import { type AppRuntime, provideRuntime } from '../../services/runtime/appRuntime';
import { fakeSource } from '../../services/testing/fakeSource';
import { Colors } from '../../theme/palette';
import type { LinkSnapshot } from '../../vehicle/link/linkSnapshot';
import { driveStatus, linkBadgeOf, navStatusFrom, type Troubles } from './navStatus';
import { BADGE_BUSY_MAX_MS, useLinkBadge } from './useNavStatus';

// The last test fakes the clock; without this a test running after it would find its time standing
// still.
afterEach(() => vi.useRealTimers());

/**
 * Rows below differ by one field: with this fix a lost position counts as plainly lost, without it
 * as approximate.
 */
const FIX = { lat: 46.48, lon: 30.72, accuracyM: 5, timestamp: 0 };

// The expected string joins tone, icon, label and source; labels are text keys because the
// translator hands its key back. For a NO_FIX position from 'dr' with the adapter on, the tone is
// idle and the source srcDR; waitingForCar turns that same source into srcPhone.
test.each<[Partial<ShownPosition> | null, AdapterStatus, string]>([
  [null, 'off', 'idle gps_off noFix srcPhone'],
  [null, 'on', 'idle gps_off noFix srcDR'],
  [{ trust: 'NO_FIX', source: 'gnss' }, 'off', 'warn location_searching approxFix srcPhone'],
  [{ trust: 'NO_FIX', source: 'gnss', speedMps: 0 }, 'off', 'idle gps_off noFix srcPhone'],
  [{ trust: 'NO_FIX', source: 'gnss', satelliteFix: FIX }, 'off', 'idle gps_off noFix srcPhone'],
  [
    { trust: 'NO_FIX', source: 'gnss', speedMps: 25, accuracyM: 2000 },
    'off',
    'warn location_searching approxFix srcPhone',
  ],
  [{ trust: 'NO_FIX', source: 'dr' }, 'on', 'idle gps_off noFix srcDR'],
  [{ trust: 'NO_FIX', source: 'dr', waitingForCar: true }, 'on', 'idle gps_off noFix srcPhone'],
  [{ trust: 'TRUSTED', source: 'fused' }, 'on', 'ok satellite_alt gpsOk srcGnss'],
  [{ trust: 'UNTRUSTED', source: 'manual' }, 'on', 'bad gpp_maybe untrusted srcManual'],
  [{ trust: 'REACQUIRING', source: 'dr' }, 'on', 'warn sync reacquiring srcVerify'],
])('the status of %j with the adapter %s', (position, adapter, expected) => {
  const palette = Colors.light;
  const { color, icon, label, source } = navStatusFrom(
    position as ShownPosition | null,
    adapter,
    false,
    palette,
    key => key,
  );
  // The tone is found by identity, since the status hands out the palette's own object. A colour
  // outside these four leaves the first word empty, and the row fails.
  const tone = (['ok', 'warn', 'bad', 'idle'] as const).find(name => palette[name] === color);
  expect([tone, icon, label, source].join(' ')).toBe(expected);
});

test('the status trusts no position more than the route does', () => {
  // Runs both steps as the home screen does: the plain status first, then the troubles laid over
  // it.
  const said = (trust: ShownPosition['trust'], troubles: Partial<Troubles>) => {
    const position = { trust, source: 'fused' } as ShownPosition;
    const nav = navStatusFrom(position, 'off', false, Colors.light, key => key);
    const all = { isLocationOff: false, isUnsure: false, ...troubles };
    return driveStatus(nav, all, Colors.light, key => key).sentence;
  };
  expect(said('TRUSTED', {})).toBe('sOk');
  expect(said('TRUSTED', { isUnsure: true })).toBe('sUnsure');
  expect(said('UNTRUSTED', { isUnsure: true })).toBe('sUntrusted');
  expect(said('TRUSTED', { isLocationOff: true })).toBe('locationOff');
});

test('a car that never tells its VIN is connected while it tells its speed', async () => {
  const { adapter, link, time } = await driveWith({ vinMisses: 99 });
  const badge = () => linkBadgeOf(link.getSnapshot());
  expect(badge()).toBe('ok');
  // Five minutes pass, so that the missing VIN has time to matter if it ever would.
  await time.run(300_000);
  expect([badge(), link.getSnapshot().vehicle?.vinSource]).toEqual(['ok', 'missing']);
  adapter.setVehicle({ ignition: false });
  // A silent car is waited for: the badge becomes busy, not bad.
  await time.run(15_000);
  expect(badge()).toBe('busy');
});

test('a search for the car that takes too long is no good sign; the next one starts afresh', () => {
  vi.useFakeTimers({ now: 100_000 });
  // The search began at 90 000 on a clock that starts at 100 000, so 10 seconds of its time are
  // already spent.
  const searching = { link: 'standby', protocolSearch: false, vehicle: null, tryingSinceMs: 90_000 };
  const link = fakeSource(searching as LinkSnapshot);
  provideRuntime(() => ({ link }) as unknown as AppRuntime);
  const { result } = renderHook(useLinkBadge);
  const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms));
  // 25 000 less the 10 000 spent leaves 15 000: after 14 999 the badge is still busy, and the next
  // millisecond turns it bad.
  pass(BADGE_BUSY_MAX_MS - 10_001);
  expect(result.current).toBe('busy');
  pass(1);
  expect(result.current).toBe('bad');
  // The hook remembers which attempt ran out by its start time. A new start no longer equals the
  // remembered 90 000, so the badge is busy again at once.
  act(() => link.set({ ...link.getSnapshot(), tryingSinceMs: Date.now() }));
  expect(result.current).toBe('busy');
  const vehicle = { vin: 'VF1' } as LinkSnapshot['vehicle'];
  // No attempt is under way now, so even a whole further limit must not spoil the badge.
  act(() => link.set({ ...link.getSnapshot(), link: 'polling', vehicle, tryingSinceMs: null }));
  pass(BADGE_BUSY_MAX_MS);
  expect(result.current).toBe('ok');
});
