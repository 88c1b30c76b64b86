import type { Unsubscribe } from './emitter';

export interface PermissionAnswer {
  granted: boolean;
  status: 'granted' | 'denied' | 'undetermined';
  canAskAgain: boolean;
  expires: 'never' | number;
}

export interface Permission {
  /** Never asks the user. */
  get(): Promise<PermissionAnswer>;
  request(): Promise<PermissionAnswer>;
  /** The user may change the answer in the browser's settings at any time; ask `get` for the new one. */
  onChange(listener: () => void): Unsubscribe;
}

/** After a refusal only the browser's own settings for this site help. */
const answer = (state: PermissionState): PermissionAnswer => ({
  granted: state === 'granted',
  status: state === 'prompt' ? 'undetermined' : state,
  canAskAgain: state !== 'denied',
  expires: 'never',
});

const locationState = () => navigator.permissions.query({ name: 'geolocation' });

export const location: Permission = {
  get: async () => answer((await locationState()).state),
  async request() {
    // First, since it needs the tap that led here.
    await askForMotion();
    const permission = await locationState();
    if (permission.state === 'prompt') await askForLocation(permission);
    return answer((await locationState()).state);
  },
  onChange(listener) {
    const ended = new AbortController();
    locationState().then(
      permission => permission.addEventListener('change', () => listener(), { signal: ended.signal }),
      error => console.warn('changes of the permission stay unseen', error),
    );
    return () => ended.abort();
  },
};

/** Resolves with the user's answer; the position itself may take long and isn't waited for. */
function askForLocation(permission: PermissionStatus): Promise<void> {
  return new Promise(resolve => {
    permission.addEventListener('change', () => resolve(), { once: true });
    navigator.geolocation.getCurrentPosition(
      () => resolve(),
      () => resolve(),
    );
  });
}

/** Only Apple's browsers ask; elsewhere the sensors are free. */
async function askForMotion(): Promise<void> {
  const motion = globalThis.DeviceMotionEvent as { requestPermission?(): Promise<unknown> } | undefined;
  try {
    await motion?.requestPermission?.();
  } catch (error) {
    console.warn('no motion sensors', error);
  }
}

/** No page is followed in the background or posts notices of the kind the app needs. */
const never: Permission = {
  get: async () => answer('denied'),
  request: async () => answer('denied'),
  onChange: () => () => {},
};

export const backgroundLocation = never;
export const notifications = never;
