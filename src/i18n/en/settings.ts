/**
 * Contains the English texts for the settings, the voice and the warnings about speed and cameras.
 * The two privacy messages differ only in their last sentence, on how tester uploads are turned
 * on, so an edit to the common part belongs in both. Some texts state behaviour in fixed words,
 * such as the default volume of 80%, and must be changed along with it. The speed margin is added
 * to the limit: with a limit of 50 and +20, the display turns red above 70 km/h, not at 70.
 * Ukrainian is named in its own language, so its speakers can find it while the app is in English.
 */
export const settingsEn = {
  // Language, look, privacy, about
  language: 'Language',
  systemLanguage: 'System',
  englishLanguage: 'English',
  ukrainianLanguage: 'Українська',
  appearance: 'Appearance',
  buildings3d: '3D buildings',
  buildings3dOn: 'On',
  buildings3dPhone: 'Phone only',
  buildings3dOff: 'Off',
  buildings3dNote:
    "Buildings appear in 3D when the map tilts while driving. Choose “Phone only” to keep them flat on your car's screen (CarPlay, Android Auto).",
  privacy: 'Privacy',
  privacyMessage:
    "Your position stays on this phone unless you choose to share it with other navigators on Android. No account needed. Crash reports and anonymous car reports (Settings → Vehicle) contain no location or personal data. Downloaded maps work offline; maps and app updates come from the project's own server, which doesn't receive your position or routes. Trip logs leave the phone only when you share them or enable tester uploads (More → Trip recorder).",
  privacyMessageStore:
    "Your position stays on this phone unless you choose to share it with other navigators on Android. No account needed. Crash reports and anonymous car reports (Settings → Vehicle) contain no location or personal data. Downloaded maps work offline; maps and app updates come from the project's own server, which doesn't receive your position or routes. Trip logs leave the phone only when you share them or enable tester uploads with a personal code from the developer.",
  privacyPolicy: 'Privacy policy',
  contactSupport: 'Contact support',
  developerUnlocked: 'Developer settings are now in More.',
  about: 'About',
  appVersion: 'Version',
  supportCode: 'Support code',
  appCode: 'App code',
  appCodeEmbedded: 'built in',
  appCodeUpdate: 'update of {date}',
  appCodeDev: 'development',
  lightAppearance: 'Light',
  darkAppearance: 'Dark',
  mapData: 'Map data',

  // Voice
  voiceOn: 'Voice guidance on',
  voiceOff: 'Voice guidance off',
  voiceOutput: 'Choose where the voice plays',
  voiceOutputHint: 'Press and hold to choose where the voice plays.',
  voiceVolume: 'Route voice volume',
  voiceVolumeLevel: 'Level',
  voiceVolumeNote: 'Default: 80%. Let go of the slider to hear a sample.',
  voiceVolumeOff: 'Off',
  voiceVolumeOffNote: 'No voice guidance, and the sound button on the map is hidden.',
  routeVoice: 'Voice guidance',
  voiceName: 'Voice',
  voiceFemale: 'Female',
  voiceMale: 'Male',
  fewerAnnouncements: 'Fewer announcements',
  fewerAnnouncementsNote:
    "Turn instructions play only just before the turn — no “in 300 metres” or “route recalculated” announcements. You'll still hear speed camera alerts and arrival announcements.",

  settingNotKept: 'Not stored',
  settingNoSpace: 'Not enough free space: the change holds until the app closes.',

  // Speed and speed cameras
  speedSection: 'Speed',
  speedLimitSetting: 'Speed warning chime',
  speedLimitNote:
    'Limits come from OpenStreetMap. If no limit is recorded, the general Ukrainian limit for that road type is used. The data may be incomplete or out of date, so always follow road signs.',
  speedMarginSetting: 'Speed warning threshold (km/h)',
  speedMarginOption: '+{n}',
  speedMarginNote:
    'When you exceed the speed limit by more than the selected amount, the speed display turns red. If the warning chime is enabled, it also sounds once. In Ukraine, fines apply for exceeding the limit by more than 20 km/h.',
  speedLimitA11y: 'Speed {speed} km/h, limit {limit} km/h',
  speedOverLimitA11y: 'Speed {speed} km/h. Over the limit of {limit} km/h',
  speedWarningSpoken: 'Slow down',
  cameraSetting: 'Warn about speed cameras',
  cameraNote:
    "A card appears and a voice alert sounds once when a speed camera ahead monitors traffic in your direction. Camera data comes from OpenStreetMap and Ukraine's official Ministry of Internal Affairs list.",
  cameraIn: 'Speed camera in {distance}',
  cameraLimit: 'Speed limit at the camera: {limit} km/h',
  cameraSlowDown: 'Slow down',
  sayCamera: 'Speed camera ahead',
  sayCameraSlowDown: 'Speed camera ahead. Slow down',
} as const;
