import { hex } from '../hex';

/** Mode 01 of OBD-II: the readings the link asks for, and how their bytes are read. */

/** Bitmap of the supported PIDs 01 to 20. */
export const PID_SUPPORTED_01_20 = 0x00;
export const PID_RPM = 0x0c;
export const PID_SPEED = 0x0d;

/** Data length of each PID the link reads; a PID absent here is not interpreted. */
export const PID_BYTES: Readonly<Record<number, number>> = { 0: 4, 32: 4, 64: 4, 12: 2, 13: 1 };

export const KMH_TO_MPS = 1 / 3.6;

export function decodeSpeedMps(bytes: number[]): number {
  return bytes[0] * KMH_TO_MPS;
}

export function decodeRpm(bytes: number[]): number {
  return (bytes[0] * 256 + bytes[1]) / 4;
}

/** m/s for speed, rpm for engine speed, NaN for any other PID. */
export function decodePid(pid: number, bytes: number[]): number {
  if (pid === PID_SPEED) return decodeSpeedMps(bytes);
  if (pid === PID_RPM) return decodeRpm(bytes);
  return Number.NaN;
}

/** The PIDs a bitmap marks, as upper-case hex; `base` is the PID the bitmap was asked with. */
export function decodeSupportedPids(base: number, bytes: number[]): string[] {
  const pids: string[] = [];
  for (let i = 0; i < 32; i++) {
    if ((bytes[i >> 3] ?? 0) & (0x80 >> (i & 7))) pids.push(hex(base + i + 1, 2));
  }
  return pids;
}
