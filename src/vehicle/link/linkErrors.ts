import type { LinkError, LinkErrorCode } from './linkSnapshot';

/** Failures of a connect that the driver can do something about. */
const NATIVE_CODES: LinkErrorCode[] = [
  'bluetooth-off',
  'bluetooth-unauthorized',
  'no-uart-service',
  'device-not-found',
];

export function linkErrorOf(failure: unknown): LinkError & { message: string } {
  const message = failure instanceof Error ? failure.message : String(failure);
  const nativeCode = (failure as { code?: string } | null)?.code;
  const code = NATIVE_CODES.find(known => known === nativeCode);
  return code
    ? { code, message }
    : { code: 'other', message, ...(nativeCode !== undefined && { nativeCode }) };
}

/** The phone's Bluetooth is off or forbidden: no adapter can be reached until the driver changes that. */
export function isBluetoothTrouble({ code }: LinkError): boolean {
  return code === 'bluetooth-off' || code === 'bluetooth-unauthorized';
}
