/*
 * Runs the adapter probe and the vehicle setup against an emulated adapter on a virtual clock.
 * Each test plugs in an adapter with a profile, sends through one session, and checks the returned
 * result or the emulator's command log. State stays in the adapter between calls, so the order of
 * steps within a test matters.
 */
import { expect, test } from 'vitest';
import { Elm327Emulator } from '../../devtools/emulator/adapter';
import {
  CLONE_PROFILE,
  type EmulatorProfile,
  GENUINE_PROFILE,
  KLINE_PROFILE,
  STN_PROFILE,
  VLINKER_PROFILE,
} from '../../devtools/emulator/emulatorProfiles';
import { Elm327Session } from '../elm/session';
import { VirtualClock } from '../virtualClock';
import { type ProbeOptions, probeAdapter, searchProtocols, warmReset } from './probe';
import { initVehicle } from './vehicleInit';
import { readVin } from './vin';

async function plugIn(profile: Partial<EmulatorProfile> = {}) {
  const clock = new VirtualClock();
  const adapter = new Elm327Emulator(clock, profile);
  await adapter.connect();
  const { send } = new Elm327Session(adapter, clock);
  return { clock, adapter, send, probe: (options?: ProbeOptions) => probeAdapter(send, options) };
}

const FAST = { responseCount: true, adaptiveTiming2: true };
/**
 * The last digit is the number of replies to wait for: 1 once one ECU is pinned, or when just one
 * answers.
 */
const CAN_POLLS = { speedCommand: '010D1', rpmCommand: '010C1' };

// Pinning is tried on protocols 6 and 8 alone, so the K-line row, on 5, expects no physical
// addressing yet still counted polls.
test.each([
  ['genuine', GENUINE_PROFILE, null, '6', { ...FAST, physicalAddressing: true }, CAN_POLLS, '7E8'],
  [
    'clone',
    CLONE_PROFILE,
    null,
    '6',
    { responseCount: false, adaptiveTiming2: false, physicalAddressing: false },
    { speedCommand: '010D', rpmCommand: '010C' },
    '7E8',
  ],
  ['STN', STN_PROFILE, 'STN2255 v5.10.3', '6', { ...FAST, physicalAddressing: true }, CAN_POLLS, '7E8'],
  [
    'vLinker',
    VLINKER_PROFILE,
    'STN1151 v4.3.2',
    '6',
    { ...FAST, physicalAddressing: true },
    CAN_POLLS,
    '7E8',
  ],
  ['K-line', KLINE_PROFILE, 'STN2255 v5.10.3', '5', { ...FAST, physicalAddressing: false }, CAN_POLLS, '7A'],
])(
  'finds out all about the %s adapter and its car',
  async (_, profile, chip, protocol, capabilities, poll, speedEcu) => {
    const { adapter, send, probe } = await plugIn(profile);
    // "defaults" rests on the echo: a reply to ATZ that starts with ATZ itself comes from an
    // adapter nobody has set up.
    expect(await probe()).toMatchObject({
      ok: true,
      met: 'defaults',
      elmVersion: profile.banner,
      chip,
      suspectedClone: profile === CLONE_PROFILE,
      batteryV: 14.2,
      vehiclePresent: true,
      warnings: [],
    });
    expect(await initVehicle(send)).toMatchObject({
      ok: true,
      vehicle: { protocol, vin: profile.vin, speedEcu },
      protocolNumber: profile.carProtocol,
      capabilities,
      poll,
    });
    // Fixed, or the adapter would search again whenever the car is silent.
    expect(adapter.settings.protocol).toBe(profile.carProtocol);
  },
);

test('a car on another protocol than remembered is found by a search', async () => {
  const { adapter, probe } = await plugIn({ carProtocol: 8 });
  const searching: boolean[] = [];
  const found = await probe({ protocol: 6, onSearch: on => searching.push(on) });
  expect([found.vehiclePresent, found.foundProtocol, searching]).toEqual([true, 8, [true, false]]);

  adapter.setVehicle({ ignition: false });
  const parked = await probe({ protocol: 6 });
  expect([parked.ok, parked.vehiclePresent, parked.foundProtocol]).toEqual([true, false, null]);
  // The failed search left ATSP0 behind, so the probe puts the remembered protocol back. Had no
  // search run, 0100 would be last.
  expect(adapter.log.at(-1)).toBe('ATSP6');
});

test('tells a running monitor, a used and a silent adapter apart', async () => {
  const { adapter, probe, send } = await plugIn({
    ...STN_PROFILE,
    broadcast: [{ id: 0x215, periodMs: 20, data: [1, 2] }],
  });
  await send('ATE0');
  // Written past the session, so the probe meets a monitor it did not start.
  await adapter.writeRaw('STM\r');
  expect((await probe()).met).toBe('monitoring');
  // Without ATZ the echo cannot be judged, hence null. The single ATZ in the log is the first
  // probe's.
  expect((await probe({ skipResets: 1 })).met).toBeNull();
  expect(adapter.log.filter(command => command === 'ATZ')).toHaveLength(1);
  adapter.freeze();
  expect(await probe()).toMatchObject({ ok: false, failedStep: 'reset', silent: true });
  expect(await warmReset(send, 2)).toBe(false);
});

test('a device that only echoes is no adapter', async () => {
  const { probe } = await plugIn({ banner: 'Speaker', dropFirstCommand: true });
  // Not silent, because characters came back, but none of them contain ELM, STN or OBDLINK.
  expect(await probe()).toMatchObject({ ok: false, failedStep: 'reset', silent: false });
});

test('a speed ECU other than the engine is pinned, and the engine asked for the VIN', async () => {
  const { adapter, send } = await plugIn({ speedEcus: [0x7e9], vinMisses: 1 });
  const result = await initVehicle(send);
  expect(result).toMatchObject({ pinnedEcu: 0x7e9, vinReply: 'no-data / ok 7F0912' });
  expect(result.vehicle.speedEcu).toBe('7E9');
  // Polls still work, and so does the next try.
  expect((await send('010D1')).lines).toEqual(['410D00']);
  expect((await readVin(send, 0x7e9)).vin).toBe(GENUINE_PROFILE.vin);
  // Requests go to the reply id less 8: 7E9 is asked at 7E1. Reading the VIN must end with this
  // restored, or speed polls would miss their ECU.
  expect(adapter.log.slice(-2)).toEqual(['ATSH7E1', 'ATCRA7E9']);
});

test.each([
  ['0100', 'once', 1, { ok: true }],
  ['0100', 'always', 9, { ok: false, error: 'no-speed-pid' }],
  ['010D', 'once', 1, { ok: true, vehicle: { speedEcu: '7E8' }, poll: CAN_POLLS }],
])('a car whose engine ECU is missing from the answers to %s, %s', async (question, _, times, expected) => {
  const { send } = await plugIn();
  let left = times;
  const heard: typeof send = async (command, options) => {
    const answer = await send(command, options);
    // The count falls only on the chosen question. One spoilt answer is mended by the repeat; nine
    // outlast it.
    if (command !== question || left-- <= 0) return answer;
    // The bitmap 00000001 names PID 20 alone, so speed seems unsupported. The other line is a
    // valid speed of 0, but from 7E9.
    return { ...answer, lines: [question === '0100' ? '7E906410000000001' : '7E903410D00'] };
  };
  expect(await initVehicle(heard)).toMatchObject(expected);
});

test('without a car there is nothing to set up, and no protocol to find', async () => {
  const { adapter, send } = await plugIn();
  adapter.setVehicle({ ignition: false });
  expect(await initVehicle(send, { cachedProtocol: 6 })).toMatchObject({ ok: false, error: 'no-vehicle' });
  // Null, not 0, which would mean that a car answered and the adapter did not tell the number.
  expect(await searchProtocols(send)).toBeNull();
});
