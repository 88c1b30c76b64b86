import type { CommandSender, ElmStatus, ExchangeRecord } from '../elm/exchange';
import { parseElmVersion, parseProtocolNumber, parseVoltage } from '../elm/replies';
import { hex } from '../hex';
import { parseMode01 } from './answers';
import { PID_SUPPORTED_01_20 } from './pids';

/** In what state the adapter was found; null when it did not show. */
export type AdapterMet = 'monitoring' | 'defaults' | 'configured' | null;

export interface ProbeResult {
  /** The adapter speaks ELM327. */
  ok: boolean;
  met: AdapterMet;
  elmVersion: string | null;
  description: string | null;
  /** The STN chip's identification. */
  chip: string | null;
  suspectedClone: boolean;
  batteryV: number | null;
  vehiclePresent: boolean;
  /** The protocol a search made by this probe found; 0 when the adapter did not tell its number. */
  foundProtocol: number | null;
  warnings: string[];
  failedStep?: 'reset' | 'echo-off' | 'vehicle-check';
  /** With `failedStep` "reset": not a single character came. */
  silent?: boolean;
}

/** Ways to verify an adapter, the most thorough first. */
const RESET_COMMANDS = ['ATZ', 'ATWS', 'ATI'] as const;
const RESET_TIMEOUTS_MS = { ATZ: 3000, ATWS: 3000, ATI: 1000 };

export interface ProbeOptions {
  /** The protocol remembered for this adapter; 0: automatic. */
  protocol?: number;
  onSearch?: (searching: boolean) => void;
  skipVehicleCheck?: boolean;
  /** Leave out this many of the `RESET_COMMANDS`: some clones drop the Bluetooth link on a full reset. */
  skipResets?: number;
}

/** A car's bus that does not speak the protocol the adapter tried. */
export function wrongBus(status: ElmStatus): boolean {
  return status === 'bus-error' || status === 'unable-to-connect';
}

/** Whether the answer to "0100" came from a car. */
export function carAnswered(record: ExchangeRecord): boolean {
  return record.status === 'ok' && parseMode01(record.lines, PID_SUPPORTED_01_20, 4).length > 0;
}

/**
 * Asks whether a car is there. `searches`: the adapter is to find the protocol itself. On old K-line cars that can take
 * over 20 s, and any other command would end it.
 */
export function askForCar(send: CommandSender, searches: boolean): Promise<ExchangeRecord> {
  return send('0100', { timeoutMs: searches ? 30_000 : 10_000 });
}

/** Verifies a device that was just connected, and looks for a car behind it. */
export async function probeAdapter(send: CommandSender, options: ProbeOptions = {}): Promise<ProbeResult> {
  const { protocol = 0, onSearch = () => {}, skipVehicleCheck = false, skipResets = 0 } = options;
  const result: ProbeResult = {
    ok: false,
    met: null,
    elmVersion: null,
    description: null,
    chip: null,
    suspectedClone: false,
    batteryV: null,
    vehiclePresent: false,
    foundProtocol: null,
    warnings: [],
  };

  // Wakes the adapter and ends a monitor that an earlier session may have left running.
  const first = await send('', { timeoutMs: 1000 });
  const reset = await resetAdapter(send, skipResets);
  result.met = metState(first, reset.tried);
  if (!reset.answer) {
    const silent = [first, ...reset.tried].every(record => record.raw === '');
    return { ...result, failedStep: 'reset', silent };
  }
  result.elmVersion = parseElmVersion(reset.answer.lines);
  // No reset has cleared what another app may have set, such as a filter that keeps the car's answers out.
  if (reset.answer.command === 'ATI') await send('ATD', { timeoutMs: 1000 });

  if (!(await switchEchoOff(send))) return { ...result, failedStep: 'echo-off' };
  result.ok = true;
  await identify(send, result);
  if (skipVehicleCheck) return result;

  await send(`ATSP${hex(protocol)}`, { timeoutMs: 1000 });
  const car = await askForCar(send, protocol === 0);
  if (car.status === 'unknown-command') return { ...result, ok: false, failedStep: 'vehicle-check' };
  result.vehiclePresent = carAnswered(car);
  if (!result.vehiclePresent && protocol !== 0 && wrongBus(car.status)) {
    onSearch(true);
    try {
      result.foundProtocol = await searchProtocols(send);
    } finally {
      onSearch(false);
    }
    result.vehiclePresent = result.foundProtocol !== null;
    if (result.foundProtocol === null) await send(`ATSP${hex(protocol)}`, { timeoutMs: 1000 });
  }
  return result;
}

/**
 * Lets the adapter try its protocols in turn. Gives the number of the one that answered, 0 when the adapter
 * does not tell it, null when none did. The found protocol stays active.
 */
export async function searchProtocols(send: CommandSender): Promise<number | null> {
  await send('ATSP0', { timeoutMs: 1000 });
  if (!carAnswered(await askForCar(send, true))) return null;
  const answer = await send('ATDPN', { timeoutMs: 1000 });
  return parseProtocolNumber(answer.lines) ?? 0;
}

/** A restart that keeps the Bluetooth link; true when the adapter answered it. */
export async function warmReset(send: CommandSender, tries = 3): Promise<boolean> {
  for (let i = 0; i < tries; i++) {
    if (isAdapter(await send('ATWS', { timeoutMs: RESET_TIMEOUTS_MS.ATWS }))) return true;
  }
  return false;
}

async function resetAdapter(
  send: CommandSender,
  skip: number,
): Promise<{ answer: ExchangeRecord | null; tried: ExchangeRecord[] }> {
  const tried: ExchangeRecord[] = [];
  for (const command of RESET_COMMANDS.slice(skip)) {
    const record = await send(command, { timeoutMs: RESET_TIMEOUTS_MS[command] });
    tried.push(record);
    if (isAdapter(record) && (command !== 'ATI' || record.status === 'ok')) return { answer: record, tried };
  }
  return { answer: null, tried };
}

/** What every adapter that speaks ELM327 calls itself. */
const NAMES = /ELM|STN|OBDLINK/i;

/** Whether an adapter named itself in the answer. */
export function isAdapter(record: ExchangeRecord): boolean {
  return record.status !== 'timeout' && NAMES.test(record.lines.join(' '));
}

function metState(first: ExchangeRecord, resets: ExchangeRecord[]): AdapterMet {
  const frames = first.raw.split(/[\r\n]+/).filter(line => /^[0-9A-F ]{4,}$/i.test(line.trim()));
  if (first.raw.includes('STOPPED') || frames.length >= 4) return 'monitoring';
  const full = resets.find(record => record.command === 'ATZ');
  if (!full || !NAMES.test(full.raw)) return null;
  // The echo is on only in an adapter that nobody has set up since it was powered.
  return /^[\s\0]*ATZ/i.test(full.raw) ? 'defaults' : 'configured';
}

async function switchEchoOff(send: CommandSender): Promise<boolean> {
  for (let i = 0; i < 2; i++) {
    const { status, lines } = await send('ATE0', { timeoutMs: 1000 });
    if (status === 'ok' && /OK/i.test(lines.join(' '))) return true;
  }
  return false;
}

async function identify(send: CommandSender, result: ProbeResult): Promise<void> {
  const version = await send('ATI', { timeoutMs: 1000 });
  if (version.status === 'ok') result.elmVersion = parseElmVersion(version.lines) ?? result.elmVersion;
  // Genuine chips never reached v2.1; copies claim it.
  result.suspectedClone = /v2\.1(?!\w)/.test(result.elmVersion ?? '');

  const description = await send('AT@1', { timeoutMs: 1000 });
  if (description.status === 'ok' && description.lines.length > 0) {
    result.description = description.lines.join(' ');
  }
  const chip = await send('STI', { timeoutMs: 1000 });
  const chipText = chip.lines.join(' ');
  if (chip.status === 'ok' && /STN/i.test(chipText)) result.chip = chipText;

  const voltage = await send('ATRV', { timeoutMs: 1000 });
  if (voltage.status === 'ok') result.batteryV = parseVoltage(voltage.lines);
  if (result.batteryV === null) result.warnings.push('no battery voltage (ATRV)');
  else if (result.batteryV < 9 || result.batteryV > 16) {
    result.warnings.push(`implausible voltage ${result.batteryV} V`);
  }
}
