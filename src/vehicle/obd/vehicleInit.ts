import type { CommandSender, ExchangeRecord } from '../elm/exchange';
import { compact, parseProtocolNumber } from '../elm/replies';
import { hex } from '../hex';
import { type EcuAnswer, parseMode01, respondingEcus } from './answers';
import { decodeSupportedPids, PID_RPM, PID_SPEED, PID_SUPPORTED_01_20 } from './pids';
import { ENGINE_ECU, pinEcu } from './pinnedEcu';
import { askForCar, carAnswered } from './probe';
import { readVin } from './vin';

/** What timed trials showed the adapter to be capable of. */
export interface AdapterCapabilities {
  /** Polls may name the number of answers to wait for. */
  responseCount: boolean;
  adaptiveTiming2: boolean;
  /** Polls go to the speed ECU alone. */
  physicalAddressing: boolean;
}

export const NO_CAPABILITIES: AdapterCapabilities = {
  responseCount: false,
  adaptiveTiming2: false,
  physicalAddressing: false,
};

export interface VehicleReading {
  /** As the adapter names it, "A6" for example. */
  protocol: string | null;
  /** PIDs 01 to 20 as two hex digits, rising. */
  supportedPids01: string[];
  vin: string | null;
  speedEcu: string | null;
  /** The PIDs as each ECU told them: most kinds of car have others, and the same car always has the same. */
  build?: string[];
}

/** How this car is best polled. */
export interface PollSettings {
  speedCommand: string;
  /** Null: the car does not tell its engine speed, or not by the ECU that tells the speed. */
  rpmCommand: string | null;
  /** Present when the car is too slow for the usual limit. */
  pollTimeoutMs?: number;
}

export interface VehicleInitResult {
  ok: boolean;
  error?: 'no-vehicle' | 'no-speed-pid';
  /** Filled as far as the steps got, also on failure. */
  vehicle: VehicleReading;
  protocolNumber: number | null;
  capabilities: AdapterCapabilities;
  poll: PollSettings;
  /** The ECU whose id the adapter is set to. */
  pinnedEcu: number | null;
  /** Why no VIN was read. */
  vinReply: string | null;
}

/** A reply may take this much longer with a response count and still be worth it. */
const RESPONSE_COUNT_SLACK = 1.05;

/** So many polls that took so long are enough: a slow adapter would need half a minute for all of them. */
const TRIAL_POLLS = 3;
const TRIAL_US = 1_000_000;

/** Even slow cars tell their speed within this time. */
const SPEED_TIMEOUT_MS = 2000;

/** ISO 15765-4 with 11-bit ids at 500 and 250 kbit/s: the only protocols where one ECU can be addressed. */
const ADDRESSABLE_PROTOCOLS: (number | null)[] = [6, 8];

const SPEED = hex(PID_SPEED, 2);

/**
 * Settles the adapter on the car: protocol, the ECU that tells the speed, the VIN and the fastest way to poll.
 * The sender must be a lock holder's: a poll in between would spoil the timing.
 */
export async function initVehicle(
  send: CommandSender,
  options: { cachedProtocol?: number | null; probePolls?: number } = {},
): Promise<VehicleInitResult> {
  const { cachedProtocol = null, probePolls = 10 } = options;
  const result: VehicleInitResult = {
    ok: false,
    vehicle: { protocol: null, supportedPids01: [], vin: null, speedEcu: null },
    protocolNumber: null,
    capabilities: { ...NO_CAPABILITIES },
    poll: { speedCommand: '010D', rpmCommand: '010C' },
    pinnedEcu: null,
    vinReply: null,
  };
  const { vehicle, capabilities, poll } = result;

  await setFormat(send);
  const car = await findCar(send, cachedProtocol);
  if (!car) return { ...result, error: 'no-vehicle' };

  let named = await send('ATDPN', { timeoutMs: 1000 });
  // Much rests on it: which car this is, and whether its CAN bus can be heard.
  if (parseProtocolNumber(named.lines) === null) named = await send('ATDPN', { timeoutMs: 1000 });
  const protocolNumber = parseProtocolNumber(named.lines);
  vehicle.protocol = named.lines[0] ?? null;
  // Fixing the protocol keeps the adapter from searching again whenever the car is silent.
  if (protocolNumber) await send(`ATSP${hex(protocolNumber)}`, { timeoutMs: 1000 });

  const told = toldPids(car);
  // The ECU that tells the speed may have missed the question, and the link would stop for good.
  if (!namesSpeed(told)) told.push(...toldPids(await askForCar(send, false)));
  vehicle.supportedPids01 = [...new Set(told.flatMap(pidsOf))].sort();
  vehicle.build = [...new Set(told.map(({ bytes }) => bytes.map(byte => hex(byte, 2)).join('')))].sort();
  if (!namesSpeed(told)) return { ...result, error: 'no-speed-pid' };
  result.protocolNumber = protocolNumber;

  let ecus = await askForSpeed(send);
  // Its line may have got lost, and no other ECU tells the engine's speed.
  if (!ecus.includes(ENGINE_ECU)) ecus = [...(await askForSpeed(send)), ...ecus];
  const speedEcu = ecus.includes(ENGINE_ECU) ? ENGINE_ECU : (ecus[0] ?? null);
  if (speedEcu !== null) {
    vehicle.speedEcu = hex(speedEcu);
    if (ADDRESSABLE_PROTOCOLS.includes(protocolNumber) && speedEcu >= ENGINE_ECU && speedEcu <= 0x7ef) {
      capabilities.physicalAddressing = await addressEcu(send, speedEcu);
      if (capabilities.physicalAddressing) result.pinnedEcu = speedEcu;
    }
  }
  await send('ATH0', { timeoutMs: 1000 });

  const { vin, reply } = await readVin(send, result.pinnedEcu);
  vehicle.vin = vin;
  result.vinReply = vin ? null : reply;

  const plainMs = await medianLatencyMs(send, '010D', probePolls);
  // The first of several ECUs to answer may be one that does not know the speed.
  const answers = result.pinnedEcu === null ? Math.max(1, new Set(ecus).size) : 1;
  const countedCommand = `010D${answers}`;
  const countedMs = await medianLatencyMs(send, countedCommand, probePolls);
  capabilities.responseCount = countedMs < Infinity && countedMs <= RESPONSE_COUNT_SLACK * plainMs;
  if (capabilities.responseCount) poll.speedCommand = countedCommand;

  const referenceMs = capabilities.responseCount ? countedMs : plainMs;
  if (referenceMs === Infinity) poll.pollTimeoutMs = SPEED_TIMEOUT_MS;
  capabilities.adaptiveTiming2 = await tryFasterTiming(send, poll.speedCommand, probePolls, referenceMs);

  const heardEcu = result.pinnedEcu ?? ENGINE_ECU;
  if (!vehicle.supportedPids01.includes(hex(PID_RPM, 2))) {
    poll.rpmCommand = null;
  } else if (capabilities.responseCount && (await tellsRpm(send, '010C1'))) {
    poll.rpmCommand = '010C1';
  } else if (heardEcu !== ENGINE_ECU && !(await tellsRpm(send, '010C'))) {
    poll.rpmCommand = null;
  }
  return { ...result, ok: true };
}

/** The ECUs that tell the speed. */
async function askForSpeed(send: CommandSender): Promise<number[]> {
  const { lines } = await send('010D', { timeoutMs: SPEED_TIMEOUT_MS });
  return respondingEcus(parseMode01(lines, PID_SPEED, 1));
}

const toldPids = ({ lines }: ExchangeRecord) => parseMode01(lines, PID_SUPPORTED_01_20, 4);
const pidsOf = ({ bytes }: EcuAnswer) => decodeSupportedPids(0, bytes);
const namesSpeed = (told: EcuAnswer[]) => told.some(answer => pidsOf(answer).includes(SPEED));

async function tellsRpm(send: CommandSender, command: string): Promise<boolean> {
  const answer = await send(command, { timeoutMs: 1000 });
  return answer.status === 'ok' && parseMode01(answer.lines, PID_RPM, 2).length > 0;
}

/** Echo, line feeds and spaces off; headers on for now, so that answers name their ECU. */
async function setFormat(send: CommandSender): Promise<void> {
  for (const command of ['ATE0', 'ATL0', 'ATS0', 'ATH1', 'ATAT1']) {
    const answer = await send(command, { timeoutMs: 1000 });
    if (!/\bOK\b/.test(answer.lines.join(' '))) await send(command, { timeoutMs: 1000 });
  }
}

/** The answer to "0100", from the protocol already found, the remembered one, or a search. */
async function findCar(send: CommandSender, cachedProtocol: number | null): Promise<ExchangeRecord | null> {
  const current = await send('ATDPN', { timeoutMs: 1000 });
  const found = /^A([1-9A-C])$/.exec(compact(current.lines.join('')))?.[1];
  const protocol = found ? Number.parseInt(found, 16) : (cachedProtocol ?? 0);
  await send(`ATSP${hex(protocol)}`, { timeoutMs: 1000 });

  let car = await askForCar(send, protocol === 0);
  // An "ok" without an answer is often the rest of an earlier reply.
  if (car.status === 'ok' && !carAnswered(car)) car = await askForCar(send, protocol === 0);
  // An adapter without a word hangs: a search would only put off the new connection that it needs.
  if (car.status !== 'ok' && car.raw !== '' && protocol !== 0) {
    await send('ATSP0', { timeoutMs: 1000 });
    car = await askForCar(send, true);
  }
  return carAnswered(car) ? car : null;
}

/** Sends requests to one ECU and takes only its answers; false when it does not play along. */
async function addressEcu(send: CommandSender, ecu: number): Promise<boolean> {
  if (await pinEcu(send, ecu)) {
    const answer = await send('010D', { timeoutMs: SPEED_TIMEOUT_MS });
    if (answer.status === 'ok' && parseMode01(answer.lines, PID_SPEED, 1).length > 0) return true;
  }
  await send('ATSH7DF', { timeoutMs: 1000 });
  await send('ATAR', { timeoutMs: 1000 });
  return false;
}

async function tryFasterTiming(
  send: CommandSender,
  speedCommand: string,
  polls: number,
  referenceMs: number,
): Promise<boolean> {
  const taken = await send('ATAT2', { timeoutMs: 1000 });
  if (taken.status !== 'ok') return false;
  const medianMs = await medianLatencyMs(send, speedCommand, polls);
  if (medianMs < Infinity && medianMs <= referenceMs) return true;
  await send('ATAT1', { timeoutMs: 1000 });
  return false;
}

/** The median over at most so many speed polls, one of which may fail; infinite when more do. */
async function medianLatencyMs(send: CommandSender, command: string, polls: number): Promise<number> {
  const latenciesMs: number[] = [];
  let startUs: number | null = null;
  let failures = 0;
  for (let i = 0; i < polls; i++) {
    const answer = await send(command, { timeoutMs: 1000 });
    if (answer.status === 'ok' && parseMode01(answer.lines, PID_SPEED, 1).length > 0) {
      latenciesMs.push((answer.rxUs - answer.txUs) / 1000);
      startUs ??= answer.txUs;
      if (latenciesMs.length >= TRIAL_POLLS && answer.rxUs - startUs >= TRIAL_US) break;
    } else if (++failures === Math.min(2, polls)) {
      return Infinity;
    }
  }
  latenciesMs.sort((a, b) => a - b);
  const middle = latenciesMs.length >> 1;
  return latenciesMs.length % 2 ? latenciesMs[middle] : (latenciesMs[middle - 1] + latenciesMs[middle]) / 2;
}
