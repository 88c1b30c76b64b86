/**
 * Gives the English texts for how far the position can be trusted, where it comes from, and how
 * the user confirms or sets it. The same states appear as short labels in capitals, as sentences
 * and as longer alerts, so a change of meaning in one needs a look at the others. Ages are built
 * in two steps: ageMinutes with m 5 gives "5 min ago", which fills the age slot, so manualChip
 * reads "Position set manually · 5 min ago". Age texts therefore have to fit in the middle of a
 * sentence, as in manualQuestionWhy. An age of 135 minutes in ageHours is h 2 and m 15.
 */
export const positionEn = {
  // Status labels, in capitals
  gpsOk: 'GPS OK',
  untrusted: 'UNTRUSTED',
  reacquiring: 'REACQUIRING',
  noFix: 'NO FIX',
  approxFix: 'APPROXIMATE',
  adapterDisconnected: 'ADAPTER OFF',

  // Status sentences and sources
  sOk: 'Position trusted',
  sUntrusted: 'GPS looks spoofed',
  sReacq: 'GPS is back',
  sNoFix: 'No GPS signal',
  sUnsure: 'Position uncertain',
  sApprox: 'Approximate location',
  srcGnss: 'GPS',
  srcDR: 'Car sensors',
  srcPhone: 'Phone sensors only',
  srcVerify: 'Verifying GPS',
  srcManual: 'Set on the map',

  // Trust alerts, and where GPS claims the car is
  alertSpoof:
    'GPS jumped to where the car can’t have driven. The app ignores it and works out your position from the car’s own motion.',
  alertNoFix: 'No satellites in view. The app works out your position from the car’s own motion.',
  alertApprox: 'Only a Wi-Fi or cell position, no satellites. Good for a rough idea, not for navigation.',
  alertReacq: 'Satellites are back. The app checks them against the car before it trusts them again.',
  alertPhoneOnly: 'No OBD adapter — accuracy degrades quickly.',
  ghostClaim: 'GPS claims you are {d} {dir}',
  showGhost: 'Show where GPS thinks you are',
  backToMe: 'Back to my position',

  // Camera modes of the map
  follow: 'Follow',
  followHeading: 'Heading up',
  free: 'Free map',
  tapToFollow: 'tap to follow',

  // Is the car where the dot is
  poseQuestion: 'Is the car where the dot is?',
  poseQuestionWhy:
    'It starts where it was parked. Wi-Fi puts it {d} away, but without GPS Wi-Fi is often wrong.',
  poseQuestionWhyGps:
    'It starts where it was parked, but GPS puts it {d} away. Until this is clear, the route can’t lead you.',
  onTheWayTitle: 'App started during your drive',
  onTheWayBody:
    'The system started the app after you drove off, so the saved parking position is out of date. The app is looking for the car by GPS. If there’s no signal, stop and set your position on the map.',
  poseYes: "Yes, it's here",
  poseNo: 'No',

  // Placing the car by hand, and ages
  placeOffer: 'Set your position on the map',
  placeByAddress: 'Find your location by address',
  locateTitle: 'Where are you?',
  locateNote:
    'Enter a street and house number, or a town or city. Then move the map to place the pin where your car is.',
  locateOnMap: 'Choose on the map instead',
  placeMeHere: "I'm here",
  placeTitle: 'Where is the car?',
  placeHint: 'Move the map until the pin is on the car.',
  placeHere: 'Here',
  placeHeadingTitle: 'Which way does it face?',
  placeHeadingHint: 'Tap the map where the front of the car points.',
  placeHeadingConfirm: 'Does the arrow point where the car faces? Tap again to turn it.',
  placeConfirm: 'Confirm',
  placeCancel: 'Cancel',
  manualChip: 'Position set manually · {age}',
  manualForget: 'Forget the position set on the map',
  manualQuestion: 'Are you still here?',
  manualQuestionWhy:
    "You set your position on the map {age}. Without GPS the app can't tell if you've moved.",
  manualYes: 'Yes, still here',
  ageJustNow: 'just now',
  ageMinutes: '{m} min ago',
  ageHours: '{h} h {m} min ago',
  sinceTrusted: 'Last trusted GPS: {age}',
  sinceTrustedBack: 'Last trusted GPS: {age}, {d} back',
} as const;
