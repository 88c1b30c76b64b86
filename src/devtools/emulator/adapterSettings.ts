/*
 * Answers the AT and STN commands that read or change the emulated adapter's settings. The two
 * command functions get the text behind `AT` or `ST`, write into the settings object they are
 * handed and give back the answer's lines, to which the adapter adds line ends and prompt. That
 * one object is shared with the bus monitor and the car, so it is changed in place and not
 * replaced. The profile decides which commands are refused, or accepted without effect.
 */
import { compact } from '../../vehicle/elm/replies';
import type { EmulatorProfile } from './emulatorProfiles';

/** Lets an id through when it equals the pattern in the bits of the mask. */
export interface IdFilter {
  pattern: number;
  mask: number;
}

/** What commands set in the adapter. */
export interface AdapterSettings {
  echo: boolean;
  spaces: boolean;
  headers: boolean;
  /** 0: automatic. */
  protocol: number;
  /** An automatic search has found the car's protocol. */
  searched: boolean;
  /** The request header; 0x7DF addresses all ECUs. */
  header: number;
  receiveFilter: IdFilter | null;
  /**
   * An id that the receive filter lets through must also match one of these. With an empty list a
   * plain monitor prints everything, a counted one nothing.
   */
  passFilters: IdFilter[];
  /** A K-line session with the ECU is open. */
  klineOpen: boolean;
}

export const BROADCAST_HEADER = 0x7df;

/**
 * `D` puts back just these, so protocol, search result and K-line session outlive it. The array is
 * built anew on each call, because filters are pushed into it later.
 */
function defaultFormat() {
  return {
    echo: true,
    spaces: true,
    headers: false,
    header: BROADCAST_HEADER,
    receiveFilter: null,
    passFilters: [],
  };
}

export function factorySettings(): AdapterSettings {
  return { ...defaultFormat(), protocol: 0, searched: false, klineOpen: false };
}

export function passes(id: number, filter: IdFilter): boolean {
  // Masking the pattern as well makes its bits outside the mask meaningless. Pattern 0x7E8 with
  // mask 0x7F8 passes 0x7E8 to 0x7EF; mask 0 passes any id.
  return (id & filter.mask) === (filter.pattern & filter.mask);
}

/** Carries out the AT command of the text after "AT" and gives the answer's lines. */
export function runAtCommand(
  text: string,
  settings: AdapterSettings,
  profile: EmulatorProfile,
  batteryV: number,
): string[] {
  const value = (prefix: string) => text.slice(prefix.length);
  switch (text) {
    case 'Z':
    case 'WS':
      Object.assign(settings, factorySettings());
      return ['', profile.banner];
    case 'D':
      Object.assign(settings, defaultFormat());
      return ['OK'];
    case 'E0':
    case 'E1':
      settings.echo = text === 'E1';
      return ['OK'];
    case 'S0':
    case 'S1':
      settings.spaces = text === 'S1';
      return ['OK'];
    case 'H0':
    case 'H1':
      settings.headers = text === 'H1';
      return ['OK'];
    case 'L0':
    case 'L1':
    // The leading `AT` is already cut off, so this is the command `ATAT0`.
    case 'AT0':
    case 'AT1':
      return ['OK'];
    case 'AT2':
      return [profile.supportsAdaptiveTiming2 ? 'OK' : '?'];
    case 'I':
      return [profile.banner];
    case '@1':
      return [profile.description ?? '?'];
    case 'CS':
      return ['T:00 R:00'];
    case 'RV':
      return [`${batteryV.toFixed(1)}V`];
    case 'DPN':
      if (settings.protocol !== 0) return [String(settings.protocol)];
      return [settings.searched ? `A${profile.carProtocol}` : '0'];
    case 'AR':
      settings.receiveFilter = null;
      settings.passFilters = [];
      return ['OK'];
  }
  if (text.startsWith('SP')) {
    // `SPA6` loses its `A` and sets protocol 6 just as `SP6` does. Text that leaves no hex number
    // counts as 0, automatic.
    settings.protocol = readHex(value('SP').replace('A', '')) ?? 0;
    if (settings.protocol === 0) settings.searched = false;
    if (settings.protocol !== profile.carProtocol) settings.klineOpen = false;
    return ['OK'];
  }
  if (text.startsWith('SH')) {
    if (!profile.supportsHeaderSet) return ['?'];
    settings.header = readHex(value('SH')) ?? settings.header;
    return ['OK'];
  }
  if (text.startsWith('CRA')) {
    if (!profile.supportsHeaderSet) return ['?'];
    return [setReceiveFilter(value('CRA'), settings, profile)];
  }
  // What starts with `ST` here came in as `ATST`; it is accepted and changes nothing.
  return [text.startsWith('ST') ? 'OK' : '?'];
}

/** Carries out the STN command of the text after "ST". */
export function runStnCommand(text: string, settings: AdapterSettings, profile: EmulatorProfile): string[] {
  if (profile.stn === null) return ['?'];
  if (text === 'I') return [profile.stn];
  if (/^CMM[012]$/.test(text)) return ['OK'];
  if (text === 'FPC' || text === 'FAC') {
    settings.passFilters = [];
    return ['OK'];
  }
  const filter = /^(?:FPA|FAP)([0-9A-F]+),([0-9A-F]+)$/.exec(text);
  if (!filter) return ['?'];
  const [pattern, mask] = filter.slice(1).map(digits => Number.parseInt(digits, 16));
  settings.passFilters.push({ pattern, mask });
  return ['OK'];
}

function setReceiveFilter(value: string, settings: AdapterSettings, profile: EmulatorProfile): string {
  if (value === '') {
    if (profile.bareAtcra === 'refused') return '?';
    if (profile.bareAtcra === 'ignored') return 'OK';
    settings.receiveFilter = null;
    if (profile.bareAtcra === 'default') {
      settings.receiveFilter = { pattern: 0x7e8, mask: 0x7f8 };
      settings.passFilters = [];
    }
    return 'OK';
  }
  if (profile.wildcardAtcraIgnored && /^X+$/.test(value)) return 'OK';
  // An `X` matches any digit: `7EX` gives pattern 0x7E0 and mask 0xFF0, while `XXX` gives 0 and 0,
  // which lets every id through.
  settings.receiveFilter = {
    pattern: readHex(value.replaceAll('X', '0')) ?? 0,
    mask: readHex(value.replace(/[0-9A-F]/g, 'F').replaceAll('X', '0')) ?? 0,
  };
  return 'OK';
}

function readHex(text: string): number | null {
  const value = Number.parseInt(compact(text), 16);
  return Number.isNaN(value) ? null : value;
}
