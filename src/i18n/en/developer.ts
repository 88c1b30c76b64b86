/**
 * Supplies the English texts for the adapter terminal, the test switches and the simulated drives.
 * The times in the two CAN monitor labels, 3 s and 10 s, are plain text and not slots, so they
 * have to be edited by hand when the monitoring times change. In simOutageError and
 * emulatedDriveError, e is the present error and m the largest one: with 12 m and 40 m the first
 * reads "Dot is 12 m from GPS (max 40 m)". The slots carry no unit of their own, so the unit has
 * to come with the value. The constant makes keys and texts read-only for the type checker, but
 * does not freeze the object at run time.
 */
export const developerEn = {
  // Terminal and gallery
  elmTerminal: 'ELM terminal',
  uiGallery: 'UI gallery',
  send: 'Send',
  commandPlaceholder: 'AT command or OBD request',
  clear: 'Clear',
  canMonitorAll: 'Monitor CAN: all ids, 3 s',
  canMonitorIds: 'Monitor CAN: ids above, 10 s',
  canIdsHint: 'Type CAN ids (hex) in the field, e.g. 215 228',

  // Settings
  developerSettings: 'Developer settings',
  showEmulators: 'Show emulated adapters',
  showParticles: 'Map matching on the map (particles)',
  outageButton: 'GPS outage button on the map',
  phoneOnlySetting: 'Navigate without an adapter (experimental)',
  rpmPeriod: 'RPM period (engine on)',
  fwResetAsked: 'Reset adapter firmware reminders',
  fwResetAskedDone:
    'Firmware reminders have been reset. You’ll see the reminder the next time each adapter connects.',
  simulateKill: 'Simulate the system closing the app',
  simulateKillBody:
    'The app will close now as if the system had stopped it to free memory. This is different from swiping it away in the app switcher. During a drive, it should restart automatically shortly afterwards. The trip log will show what triggered the restart.',
  simulateKillGo: 'Close now',
  openCarScreen: 'Car screen: {car}',
  carScreenBlocked: 'The browser didn’t open the window',
  carScreenBlockedBody: 'Allow pop-up windows for this page in the browser, then try again.',

  // The car's window
  carTestDrive: 'Test drive',
  carPlaceLink: 'Link to a place',
  carAskForPlace: 'Ask for it',

  // Simulated outage and emulated drive
  cutGps: 'Cut GPS',
  restoreGps: 'Restore GPS',
  simOutage: 'Simulated GPS outage',
  simOutageStats: '{t} · {d} driven',
  simOutageError: 'Dot is {e} from GPS (max {m})',
  simOutageNoGps: 'No good GPS fix to compare with',
  emulatedDriveOutage: 'Simulated drive: GPS not used',
  emulatedDriveError: 'Map position is {e} from the simulated car (max {m})',
} as const;
