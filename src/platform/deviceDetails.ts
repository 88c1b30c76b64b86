/** What Chromium tells of the device; other browsers only have the user agent's text. */
interface UserAgentData {
  platform: string;
  getHighEntropyValues(names: string[]): Promise<{ model?: string; platformVersion?: string }>;
}

const agent = (navigator as { userAgentData?: UserAgentData }).userAgentData;

export const os = agent?.platform || osInText(navigator.userAgent);

export const isPhone = os === 'Android' || os === 'iOS';

/** Filled by `readDeviceDetails`. */
export const deviceDetails = { model: null as string | null, osVersion: null as string | null };

/** The browser answers within milliseconds; the app starts without an answer that takes longer than this. */
const LONGEST_WAIT_MS = 1000;

/** Part of `start`: a calibration is kept with the phone's model, which must not change while the app runs. */
export async function readDeviceDetails(): Promise<void> {
  const late = new Promise<undefined>(resolve => setTimeout(resolve, LONGEST_WAIT_MS));
  try {
    const answer = await Promise.race([agent?.getHighEntropyValues(['model', 'platformVersion']), late]);
    deviceDetails.model = answer?.model || null;
    deviceDetails.osVersion = answer?.platformVersion || null;
  } catch (error) {
    console.warn('no device details', error);
  }
}

function osInText(text: string): string {
  if (/Android/.test(text)) return 'Android';
  if (/iPhone|iPad/.test(text)) return 'iOS';
  return /Windows|Mac OS|Linux/.exec(text)?.[0] ?? 'unknown';
}
