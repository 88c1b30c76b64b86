/**
 * Holds the English texts for shared actions, main screen names, the wait for a position and the
 * first run. The object is spread first in englishTexts, so a group spread later would replace an
 * entry here that has the same key. Words in braces are slots for values: with n 3 and size 12 MB,
 * tripLogsSummary reads "Logs: 3 · 12 MB", so a slot name must match the name its value is given
 * under. Automatic launch has one body for Android and one for iOS, because the two ask for
 * different permissions. The phone holder step of the first run is kept with the guide texts.
 */
export const commonEn = {
  // Shared words and actions
  speed: 'km/h',
  start: 'Start',
  stop: 'Stop',
  download: 'Download',
  disconnected: 'Disconnected',
  connect: 'Connect',
  adapter: 'Adapter',
  status: 'Status',
  vin: 'VIN',
  obdSpeed: 'OBD speed',
  heading: 'Heading',
  unavailableValue: '—',
  yes: 'Yes',
  no: 'No',
  back: 'Back',
  close: 'Close',
  more: 'More',
  continue: 'Continue',
  notNow: 'Not now',
  cancel: 'Cancel',
  retry: 'Retry',
  update: 'Update',
  delete: 'Delete',
  share: 'Share',
  undo: 'Undo',
  pause: 'Pause',
  resume: 'Resume',
  paused: 'Paused',
  downloading: 'Downloading',
  downloaded: 'Downloaded',

  // Names of the main screens
  route: 'Route',
  vehicle: 'Vehicle',
  driving: 'Driving',
  downloads: 'Offline maps',
  settings: 'Settings',
  trips: 'Trips',

  // More menu
  developer: 'Developer',
  developerSub: 'Test switches, ELM terminal',
  recordingSettings: 'Recording settings',
  tripLogsSummary: 'Logs: {n} · {size}',

  // Waiting for GPS and location access
  waitingForGps: 'Waiting for GPS',
  locationNeeded: 'Allow location access to see where you are. Your position never leaves the phone.',
  enableLocation: 'Enable location',
  openSettings: 'Open Settings',
  unavailable: 'Unavailable',
  waitingBody: 'Your phone is looking for satellites. Your position will show as soon as there’s a fix.',
  gpsAbroadTitle: 'GPS puts you outside Ukraine',
  gpsAbroadBody:
    'The app is made for Ukraine: a position abroad means GPS is spoofed, so it isn’t used. Set your position on the map to see where you are and plan routes.',
  gpsRefusedBody:
    'GPS doesn’t move like the car, so it isn’t used. Set your position on the map to see where you are and plan routes.',
  locationOff: 'Location is off',

  // First run
  obWelcomeBody: 'Navigation that keeps knowing where you are when GPS is jammed or spoofed.',
  obWelcomeCta: 'Get started',
  obLocationTitle: 'Your location',
  obLocationBody:
    'Next, your phone will ask for permission to access your location. The app only uses it to show where you are on the map. Your location data stays on your phone — no account needed, nothing uploaded.',
  obCarTitle: 'Connect your car',
  obCarBody:
    'An OBD-II Bluetooth adapter streams wheel speed, so tracking continues when GPS can’t be trusted.',
  obWakeTitle: 'Automatic launch',
  obWakeBody:
    'The app can start automatically when you start the car and track your position in the background, even if you forget to open it. Android will ask you to choose a Bluetooth device — your car’s audio system or a Bluetooth LE adapter — and allow location access all the time. It will also ask to allow notifications, so you can see when the app has started by itself and is tracking your drive.',
  obWakeBodyIos:
    'The app can start automatically when you drive off and track your position in the background, even if you forget to open it. iOS will ask you to always allow location access.',
  obWakeCta: 'Turn on',
  obCarHint: 'Plug it into the OBD-II port under the dashboard and switch on the ignition.',
  skipForNow: 'Skip for now',
} as const;
