/**
 * Provides the English texts for choosing, downloading, checking and updating offline maps.
 * Outside the region in use there are three cases: regionSwitchBody when the region around the car
 * is downloaded, regionDownloadBody when it is known but still to be fetched, and
 * regionUnknownBody when no downloaded map covers the place, which is why only the last has no
 * region slot. A lost connection, a busy server and the wait for Wi-Fi promise to resume without
 * the user. An interrupted check asks for a tap instead, and its sentence quotes Resume and Cancel
 * from the common texts, so those labels must change together.
 */
export const mapsEn = {
  // Regions and the first map
  mapTiles: 'Map — Ukraine',
  notDownloaded: 'Not downloaded',
  regionOutsideTitle: 'Outside {region}',
  regionSwitchBody:
    "You're in {region}, which is downloaded. Switch the map to it for routes and search here.",
  regionDownloadBody: "You're in {region}. Download it ({size}) for the map, routes and search here.",
  regionUnknownBody: 'No downloaded map covers where you are. Open Offline maps to pick a region.',
  regionSwitch: 'Switch map',
  noMapYet: 'No map downloaded yet',
  mapSetupTitle: 'Download a map',
  mapSetupBody:
    'The map, routes and address search work offline once you download a region. Pick your oblast (or all of Ukraine) to start; you can add more later in Offline maps.',

  // Downloads
  mapDownloadInterrupted: 'Connection lost. Keep the app open — the download will resume automatically.',
  mapServerFails: 'The map server is busy. Keep the app open — the download will resume automatically.',
  mapUpdateWaitingWifi: 'Waiting for Wi-Fi. The download will resume automatically when you’re connected.',
  mapCheckEnded:
    'The app closed during map verification. Tap Resume to retry the check, or Cancel to delete the downloaded data.',
  verifying: 'Verifying…',
  mapRegions: 'Regions',
  activeMap: 'In use',
  updateAvailable: 'Update available',
  noRoadData: 'no road data yet: update to get it',
  mapDamaged: 'damaged: update to repair it',
  useMap: 'Use',
  readyOffline: 'Ready offline',
  mapUpdateWaiting: 'Downloaded. Installs when the trip or the route ends.',
  mapUpdateAuto: 'Updating by itself',
  mapsNotLoaded: 'Couldn’t load the list of maps. Check the connection and try again.',
  mapNoSpace: 'Not enough free space for the map. Free some up and try again.',
  mapDownloadFailed: 'The map didn’t download. Check the connection and try again.',
  mapsNeedNewerApp: 'Newer maps need a newer app: update it (More → App update).',
} as const;
