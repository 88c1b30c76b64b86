/** A message the emulated car sends on its CAN bus. */
export interface BroadcastMessage {
  id: number;
  periodMs: number;
  /** Sent when nothing else gives the bytes. */
  data: number[];
}

/** Identity, quirks and timing of one kind of adapter, and the car it is plugged into. */
export interface EmulatorProfile {
  /** False: the device never answers. */
  isElm: boolean;
  banner: string;
  /** The answer to AT@1; null answers "?". */
  description: string | null;
  /** STN chip and firmware; null: no ST command is understood and there is no monitor. */
  stn: string | null;
  /** A request may end in one more digit: the number of answers to wait for. */
  supportsResponseCount: boolean;
  supportsAdaptiveTiming2: boolean;
  /** ATSH and ATCRA are understood. */
  supportsHeaderSet: boolean;
  /** The first command after each connect gets no answer. */
  dropFirstCommand: boolean;
  lineEnding: '\r' | '\r\n';
  /** Replies begin with a NUL character. */
  nulBytes: boolean;
  /** Response ids; the first is the engine ECU. */
  ecus: number[];
  /** The ECUs that tell the speed; absent: all. */
  speedEcus?: number[];
  /** It tells 0 km/h whatever the speed is, and half the time before the others. */
  blindEcu?: number;
  /** The car does not tell its engine speed, as many electric ones. "listed": it says that it would. */
  noRpm?: true | 'listed';
  atLatencyMs: number;
  obdLatencyMs: number;
  /** How long the adapter waits for more ECUs when no response count is given. */
  multiResponseWaitMs: number;
  noDataWaitMs: number;
  searchMs: number;
  vin: string;
  /** ELM327 numbering: 6 to 9 are CAN, the others count as K-line. */
  carProtocol: number;
  /** This many VIN requests stay unanswered first. */
  vinMisses: number;
  /** A K-line car: how long its ECU keeps a diagnostic session after a request. */
  klineSessionMs?: number;
  /** ATCRA alone; absent: it opens the receive filter. "default": it goes back to the ECUs' ids. */
  bareAtcra?: 'refused' | 'ignored' | 'default';
  /** ATCRA with only X characters answers "OK" and changes nothing. */
  wildcardAtcraIgnored?: boolean;
  /** STM with a count answers "?". */
  stmCountUnsupported?: boolean;
  /** Answers carry one more line: a bus message that the pass filters let through. */
  passFiltersLeak?: boolean;
  broadcast?: BroadcastMessage[];
  /** ATZ and ATWS drop the Bluetooth link, and change nothing. */
  resetsDropLink?: boolean;
  /** What another app has sent since the adapter got its power. */
  sentBefore?: string[];
}

/** The maker code "JM3" makes the CAN wheel speed take the car for a Mazda, whose messages it then expects. */
const MAZDA_VIN = 'JM3TESTCAR0000001';
const RENAULT_VIN = 'VF1TESTCAR0000002';

export const GENUINE_PROFILE: EmulatorProfile = {
  isElm: true,
  banner: 'ELM327 v1.5',
  description: 'OBDII to RS232 Interpreter',
  stn: null,
  supportsResponseCount: true,
  supportsAdaptiveTiming2: true,
  supportsHeaderSet: true,
  dropFirstCommand: false,
  lineEnding: '\r',
  nulBytes: false,
  ecus: [0x7e8, 0x7e9],
  atLatencyMs: 5,
  obdLatencyMs: 40,
  multiResponseWaitMs: 60,
  noDataWaitMs: 200,
  searchMs: 1500,
  vin: MAZDA_VIN,
  carProtocol: 6,
  vinMisses: 0,
};

export const CLONE_PROFILE: EmulatorProfile = {
  ...GENUINE_PROFILE,
  banner: 'ELM327 v2.1',
  description: null,
  supportsResponseCount: false,
  supportsAdaptiveTiming2: false,
  supportsHeaderSet: false,
  dropFirstCommand: true,
  lineEnding: '\r\n',
  nulBytes: true,
  obdLatencyMs: 80,
  multiResponseWaitMs: 100,
};

export const STN_PROFILE: EmulatorProfile = {
  ...GENUINE_PROFILE,
  banner: 'ELM327 v1.4b',
  description: 'OBDLink MX+',
  stn: 'STN2255 v5.10.3',
  obdLatencyMs: 25,
};

export const VLINKER_PROFILE: EmulatorProfile = {
  ...GENUINE_PROFILE,
  banner: 'ELM327 v2.2',
  stn: 'STN1151 v4.3.2',
  obdLatencyMs: 29,
  bareAtcra: 'default',
  stmCountUnsupported: true,
};

export const KLINE_PROFILE: EmulatorProfile = {
  ...STN_PROFILE,
  ecus: [0x7a],
  obdLatencyMs: 60,
  vin: RENAULT_VIN,
  carProtocol: 5,
  klineSessionMs: 5000,
};

/** Another app asked the battery's ECU for its charge, and left the adapter set to it. */
export const BORROWED_PROFILE: EmulatorProfile = {
  ...GENUINE_PROFILE,
  resetsDropLink: true,
  sentBefore: ['ATE0', 'ATSP6', 'ATSH7E4', 'ATCRA7EC'],
};

export function isCan(protocol: number): boolean {
  return protocol >= 6 && protocol <= 9;
}
