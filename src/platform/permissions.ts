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
};

export const backgroundLocation = never;
export const notifications = never;
