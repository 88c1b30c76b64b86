/**
 * Holds the English words for updating the app and for the update prompts over the map, as plain
 * data looked up by key. A test gathers the keys of each area in this folder and compares them
 * with the whole English table, so a key may not recur in another area. `as const` keeps each text
 * as a literal type, from which the compiler reads the placeholders a translation must repeat,
 * such as {done} and {total}. Notes that quote a button must hold its exact label: if 'Install' is
 * renamed, the Android note that says "tap Install" has to change too, or a test fails.
 */
export const updatesEn = {
  // Update screen
  appUpdate: 'App update',
  appUpdateUpToDate: 'Up to date',
  appUpdateUnchecked: "Couldn't check",
  appUpdateAvailable: 'Update available',
  appUpdateReady: 'Ready to restart',
  appUpdateChecking: 'Checking…',
  appUpdateOff: 'Updates are off in this build: it runs the development server’s code or its own.',
  appUpdateThisApp: 'This app',
  appUpdateBuild: 'Build',
  appUpdateNew: 'New version',
  appUpdateWhatsNew: "What's new",
  appUpdateCheckNow: 'Check now',
  appUpdateLastCheck: 'Checked at {time}',
  appUpdateFailed: "Couldn't check: {error}",
  appUpdateUnreached: 'no connection to the server',
  appUpdateRestart: 'Restart to update',
  appUpdateRestartNote: 'A newer version of the app is downloaded. Restarting takes a few seconds.',
  appUpdateDownloadInstall: 'Download and install',
  appUpdateInstall: 'Install',
  appUpdateDownloading: 'Downloading {done} / {total}',
  appUpdateInstallNote:
    'The first time, Android asks to allow installing apps from Vurov: allow it, come back and tap Install.',
  appUpdateOpenAltStore: 'Open AltStore',
  appUpdateShareIpa: 'Share IPA',
  appUpdateAltStoreNote:
    'AltStore installs the updates. Add the Vurov source in AltStore once (Open AltStore does it); from then on AltStore shows every new build. It installs through AltServer: your computer on the same Wi-Fi, or Remote AltServer.',
  appUpdateNoAltStore:
    "AltStore didn't open. Install AltStore, or share the IPA with the app that installs it.",

  // Prompts on the map
  promptLater: 'Later',
  promptSkip: 'Skip',
  promptUpdate: 'Update',
  promptAppTitle: 'App update',
  promptAppBody: 'Version {version} (build {build}) is ready to install, {size}.',
  promptAppBodyIos: 'Version {version} (build {build}) is out. AltStore installs it.',
  promptJsTitle: 'App update ready',
  promptJsBody: 'Restart the app to use it. It takes a few seconds.',
  promptRestart: 'Restart',
  promptAppStoreTitle: 'Vurov is now on the App Store',
  promptAppStoreBody:
    'You’re using the TestFlight beta. The App Store version replaces it and keeps your maps, saved places and settings.',
  appStoreOpen: 'Open App Store',
  appStoreNote:
    "You're using the TestFlight beta. Install the App Store version to replace it. Your maps, saved places and settings will be preserved, and future updates will come through the App Store.",
  promptMapTitle: 'Map update: {region}',
  promptMapBody: 'Newer map data (OSM {date}), {size} to download.',
  promptDownload: 'Download',
} as const;
