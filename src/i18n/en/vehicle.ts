/**
 * Holds the English words for the adapter, the car's data, adapter firmware and automatic startup.
 * Code picks a text by key and fills braces such as {app} and {adapter}; a word without a value
 * stays on screen in its braces. Several notes quote labels kept here, and a test compares them
 * letter for letter: the turn detection note contains "Turn detection: Car data bus", built from
 * two separate labels. Android and iOS variants are separate keys, and the four background
 * location texts differ only in their closing instruction, so a change to what they say about data
 * belongs in all four.
 */
export const vehicleEn = {
  // Adapters
  adapters: 'Adapters',
  scan: 'Scan',
  stopScan: 'Stop scan',
  pairMfi: 'New adapter',
  pairHint: 'Don’t see yours? Put the adapter in pairing mode, then tap New adapter.',
  mfiReconnectHint:
    'Not coming back? Open iOS Settings → Bluetooth and tap {name}: the app can’t reconnect it by itself.',
  changeAdapter: 'Change adapter',
  pairHintAndroid:
    'Don’t see yours? Tap New adapter, pair it in Bluetooth settings (PIN 1234 or 0000), then come back.',
  adapterSilent:
    "The adapter doesn't answer. It may be connected to another phone: close the app there, or turn off its Bluetooth. Otherwise unplug the adapter for a few seconds.",
  adapterUnreachable:
    'The adapter can’t be reached. Check that Bluetooth is on, the adapter plugged in and the ignition on. If another phone uses the adapter, close the app there.',
  adapterStrange:
    'This device doesn’t answer like an OBD adapter. Unplug the adapter for a few seconds and connect again, or choose another device.',
  adapterUnknown:
    'Vurov can’t talk to this device yet. If it’s an OBD adapter, tap “Share GATT dump” and send the text to us.',
  carTellsNoSpeed:
    'This car doesn’t tell its speed through the OBD port, so the adapter can’t help. Vurov works without it.',
  bluetoothOff: 'Bluetooth is off. Turn it on: the adapter connects again by itself.',
  bluetoothDenied: 'The app isn’t allowed to use Bluetooth. Allow it in the phone’s settings.',
  mfiNotFound:
    'No adapter found. Put the adapter in pairing mode (OBDLink MX+: press the button; vLinker: plug it into the car) and try again.',
  remembered: 'Remembered',
  obdAdapters: 'OBD adapters',
  otherDevices: 'Other Bluetooth devices',
  showOtherDevices: 'Show other devices',
  hideOtherDevices: 'Hide other devices',
  tryAnyway: 'Try anyway',
  forget: 'Forget',
  disconnect: 'Disconnect',
  stopSearching: 'Stop searching',
  noAdaptersFound: 'No adapters found yet. Plug the adapter in and switch the ignition on.',
  bluetoothUnsupported: 'This browser can’t connect to adapters. Open Vurov in Chrome on an Android phone.',
  nonElmWarning: 'Not ELM327-compatible',
  lastError: 'Error',
  copyGattDump: 'Share GATT dump',
  obdAdapter: 'OBD adapter',

  // Link states and badge
  obdConnected: 'Connected',
  obdNotConnected: 'Not connected',
  obdSearching: 'Searching…',
  obdFindingProtocol: "Finding the car's protocol…",
  badgeOk: 'Car connected',
  badgeBusy: 'Connecting to the car',
  badgeBad: 'Car not connected',

  // The car and its data bus
  wheelSpeedSetting: "Precise speed from the car's data bus (experimental)",
  wheelSpeedNote:
    "Normally, the app periodically requests the car's speed through the adapter. This feature passively listens to the car's data bus for wheel sensor readings instead, providing more frequent, more precise speed readings and allowing the app to detect reversing. It requires an OBDLink or vLinker adapter and a car that exposes this data through its diagnostic port. So far, this feature has only been confirmed to work on a few cars.",
  wheelSpeedAsk: 'Want us to add support for your car?',
  wheelSpeedAskLink: 'Write to us',
  wheelSpeedAskBody: 'Car (make, model, year):\nAdapter:\n',
  wheelYawSetting: "Detect turns using the car's data bus (experimental)",
  wheelYawNote:
    "This feature uses data from the car's data bus, just like the setting above. If the car and adapter support reading the required data, the app can detect turns without using the phone's sensors. In this mode, the phone doesn't need to be in a holder. ABS alone doesn't guarantee support, and even if precise speed readings work, the data needed to detect turns may not be available. Keep the phone in a holder unless the Car page shows “Turn detection: Car data bus”.",
  turnsFrom: 'Turn detection',
  turnsFromWheels: 'Car data bus',
  turnsFromPhone: 'Phone sensors · keep the phone in a holder',
  carReportsSetting: 'Send anonymous car reports',
  carReportsNote:
    "The report includes whether reading speed from the car's data bus worked, the car's make, the adapter model, and a comparison with standard OBD speed readings. The VIN and your routes are never sent.",
  carState: 'Car',
  carRunning: 'Engine running',
  carEngineOff: 'Ignition on, engine off',
  carIgnitionOff: 'Ignition off',
  carWaiting: 'Waiting for the car to answer',
  carSpeed: 'Speed',
  reverseGear: 'reverse',
  speedFrom: 'Speed from',
  speedFromWheels: 'Car data bus',
  wheelsFroze: "the adapter stopped responding while reading the car's data bus: update its firmware",

  // Adapter firmware
  fwTitle: 'Check for a firmware update',
  fwBody:
    'This is the first time {adapter} has connected to this phone. A firmware update may have been released since the adapter was manufactured. Check for updates before your first drive.',
  fwBodyAgain: 'Firmware updates can fix problems with your adapter. Open {app} and check for updates.',
  fwThisAdapter: 'this adapter',
  fwStepObdlinkOpen: 'Open the OBDLink app and connect to your adapter.',
  fwStepObdlinkCheck: 'Go to Settings → Firmware Updates and tap Check For Updates.',
  fwStepVgateOpen: 'Open VgateFwUpdater and select your adapter.',
  fwStepVgateFollow: 'Follow the on-screen instructions to update the firmware.',
  fwStepBack:
    'Once the update is complete, close {app} completely and return to Vurov. The adapter can only connect to one app at a time.',
  fwReleased:
    'The adapter has been disconnected so {app} can connect. Once the update is complete, tap Connect again.',
  fwReconnect: 'Connect again',
  fwKeepPlugged: 'Keep the adapter plugged in and the phone close to it until the update finishes.',
  fwOpenApp: 'Get {app}',
  fwSkip: 'Skip',
  fwCheck: 'Check for a firmware update',

  // Automatic startup
  wakeTitle: 'Automatic startup',
  wakeAdd: 'Start automatically when I drive',
  wakeOn: 'Starts the app',
  wakeNote:
    'Forgot to open the app before driving off? It can start automatically when you start the car and track your position in the background. Android will ask you to choose a Bluetooth device — your car’s audio system or a Bluetooth LE adapter — and allow location access all the time. It will also ask to allow notifications, so you can see when the app has started by itself and is tracking your drive.',
  wakeNoteIos:
    'Forgot to open the app before driving off? It can start automatically when you drive off and track your position in the background. iOS will ask you to always allow location access.',
  wakeLocationTitle: 'Allow location access all the time',
  wakeLocationBody:
    'With automatic startup enabled, the app collects location data to track your car’s position and record your drive, even when the app is closed or not in use. This data is used only while you drive and stays on your phone unless you choose to share a trip log. On the next screen, choose “Allow all the time”.',
  wakeLocationBodyIos:
    'With automatic startup enabled, the app collects location data to track your car’s position and record your drive, even when the app is closed or not in use. This data is used only while you drive and stays on your phone unless you choose to share a trip log. When iOS asks, choose to always allow it.',
  wakeLocationSettingsBody:
    'With automatic startup enabled, the app collects location data to track your car’s position and record your drive, even when the app is closed or not in use. This data is used only while you drive and stays on your phone unless you choose to share a trip log. In the app’s settings, open Permissions, then Location, and choose “Allow all the time”.',
  wakeLocationSettingsBodyIos:
    'With automatic startup enabled, the app collects location data to track your car’s position and record your drive, even when the app is closed or not in use. This data is used only while you drive and stays on your phone unless you choose to share a trip log. In the app’s settings, open Location and choose “Always”.',
  wakeAdapterPickedTitle: 'This adapter can’t start the app automatically',
  wakeAdapterPickedBody:
    'A Bluetooth Classic OBD adapter only connects when the app requests it, so it can’t launch the app on its own. Choose your car’s audio system instead. If your car has no Bluetooth, automatic startup on Android requires a Bluetooth LE OBD adapter.',
  wakeLocationRow: 'Background location access',
  wakeLocationAllowed: 'Allowed',
  wakeLocationNotAllowed: 'Only after you open the app',
  wakeAllowLocation: 'Allow location access all the time',
} as const;
