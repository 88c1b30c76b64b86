export const guideEn = {
  // Onboarding: the phone holder
  obHolderTitle: 'Put the phone in a holder',
  obHolderBody:
    'Without GPS the phone itself feels every turn the car makes. In a firm holder it keeps the direction right for a long time.',
  obHolderFirm: 'A firm holder, not loose on a seat',
  obHolderAngle: 'Any angle, upright or flat',
  obHolderMoved: 'Picked up for a moment? It catches up.',
  obGuideNote:
    'Before your first drive, take the short lessons in More › “How to use?”: practise on a drawn map what to do when GPS fails.',
  obDone: 'Done',

  // Map tour
  tourInviteTitle: 'New here? A one-minute tour',
  tourInviteBody: 'Six things on this screen worth knowing.',
  tourShowMe: 'Show me',
  tourStep: '{n} OF {total}',
  tourSkip: 'Skip tour',
  tourNext: 'Next',
  tourBack: 'Back',
  tourDone: 'Done',
  tourStatusTitle: 'Can GPS be trusted?',
  tourStatusBody:
    'Green: the phone’s GPS agrees with the car. When GPS is jammed or spoofed, you see it here, and what the dot follows instead. Tap for the details.',
  tourStatusTried: 'That’s the explanation. Tap again to fold it.',
  tourStatusExplain:
    'Green means GPS agrees with the car. When GPS is jammed or spoofed, you see it here, and what the dot follows instead.',
  tourDotTitle: 'The car is in the circle',
  tourDotBody:
    'Without GPS the dot keeps moving on the car’s wheel speed and the phone’s turns, and stays on the roads. The bigger the circle, the less sure the app is.',
  tourHoldTitle: 'Press and hold the map',
  tourHoldBody:
    "Press and hold inside the circle: that drops a pin and offers a route there. If the dot is wrong while the car stands, “I'm here” on the pin’s card puts the car on the map.",
  tourHoldTried: 'That’s a pin. Outside the tour its card offers a route there and puts the car on the map.',
  tourFollowTitle: 'Follow the car',
  tourFollowBody:
    'Tap to switch between following the car and heading up. Moving the map lets go of the car; a tap or driving on brings it back.',
  tourCarTitle: 'Your car’s connection',
  tourCarBody:
    'Green dot: the car is connected. Yellow: connecting. Red: no adapter found. During a drive the button reads “Driving”.',
  tourMoreTitle: 'This guide, maps and settings',
  tourMoreBody:
    'Reopen the lessons at any time in More › “How to use?”. Offline maps and settings are there too.',
  tourFollowTried: 'The map now follows the car another way. Tap again to switch back.',

  // Lessons invite
  lessonsInviteTitle: 'Practise before your first drive',
  lessonsInviteAfterTour: 'Tour done. Now practise before your first drive',
  lessonsInviteBody:
    'Short lessons on a practice map: what the dot tells you and what to do when GPS fails. Your first drives will be calmer.',
  lessonsInviteStart: 'Start lessons',

  // Guide and lesson screens
  guideContinue: 'Continue: {title}',
  guideMoreStart: 'Start here before your first drive',
  guideTitle: 'How to use?',
  guideProgress: 'Map tour and lessons · {done} of {total} done',
  guideTourKicker: 'ON THE MAP · 1 MIN',
  guideTourTitle: 'Take the map tour',
  guideTourBody: 'Six stops that explain what each button and badge on the map means.',
  guideGroupStart: 'Getting started',
  guideGroupGpsFails: 'When GPS fails',
  guideGroupRoutes: 'Routes',
  guideGroupMaps: 'Maps',
  guideReplayOnboarding: 'Show the first-run screens again',
  guideLessonOf: 'Lesson {n} of {total}',
  guideNextLesson: 'Next: {title}',
  guideSkipTo: 'Skip to: {title}',
  guideAllDone: 'All lessons done',
  guideApp: 'The app',
  guideYou: 'You',
  guideMeans: 'Means',
  guideWhen: 'When',

  // Lesson titles
  lessonBeforeTitle: 'Before you drive',
  lessonBeforeSub: 'Holder, adapter, map',
  lessonDotTitle: 'What the dot is telling you',
  lessonDotSub: 'GPS status and the circle',
  lessonCarTitle: 'The car button',
  lessonCarSub: 'Connecting the adapter',
  lessonJammingTitle: 'Driving through jamming',
  lessonJammingSub: 'What the app does on its own',
  lessonPlaceTitle: 'Put the car on the map',
  lessonPlaceSub: 'When the dot is missing or wrong',
  lessonRouteTitle: 'Plan a route',
  lessonRouteSub: 'Press and hold, or search',
  lessonVoiceTitle: 'Spoken directions',
  lessonVoiceSub: 'Mute, volume, phone or car speakers',
  lessonMapsTitle: 'Offline maps',
  lessonMapsSub: 'Download, switch and update regions',

  // Lesson: before you drive
  beforeIntro: 'Six things make the dot hold up without GPS. The app checks what it can; tick off the rest.',
  beforeCount: '{n} of {total}',
  beforeMap: 'A map of your region',
  beforeMapReady: '{region} · ready offline',
  beforeMapMissing: 'No map downloaded yet',
  beforeAdapter: 'Adapter in, ignition on',
  beforeAdapterOn: 'Connected · the car answers',
  beforeHolder: 'Phone in a firm holder',
  beforeHolderSub: 'In a holder it feels the car’s turns when GPS is gone.',
  beforeOpen: 'Open the app before you set off',
  beforeOpenSub: 'It follows the car from the first metre and remembers where you park.',
  beforeDot: 'The dot is on your car',
  beforeDotOk: 'GPS checks out',
  beforeDotSub: 'No GPS, or the dot is elsewhere? Put the car on the map before you set off.',
  beforeDotShow: 'Show me',
  beforeCharge: 'Charging on long drives',
  beforeChargeSub: 'The map keeps the screen on.',
  beforeReady: 'You’re ready to go. The app calibrates itself on the way: there’s nothing to set up.',

  // Lesson: the dot
  dotIntro: 'Tap each state to see the map as it looks on the road.',
  dotChipOk: 'Trusted',
  dotChipApprox: 'Approximate',
  dotChipNoFix: 'No signal',
  dotChipSpoof: 'Spoofed',
  dotChipReacq: 'Checking',
  dotSourceCell: 'Wi-Fi or cell',
  dotOkApp: 'Every GPS position is compared with the car’s wheel speed and turns before it’s used.',
  dotOkYou: 'Drive as usual.',
  dotApproxApp: 'No satellites, only a Wi-Fi or cell position. Good for a rough idea, not for driving by.',
  dotApproxYou: 'If you’re standing and the dot is wrong, put the car on the map.',
  dotNoFixApp:
    'GPS is jammed. The dot keeps moving on wheel speed and the phone’s turns and stays on the roads, while the circle slowly grows.',
  dotNoFixYou: 'Keep driving. If the dot is on the wrong road when you stop, put the car on the map.',
  dotSpoofApp:
    'GPS jumped to where the car can’t have driven. The app ignores it and works out the position from the car’s own motion.',
  dotSpoofYou: 'Trust the app’s dot. The grey one is only where GPS claims you are.',
  dotReacqApp:
    'Satellites are back. They’re compared with the car for a few seconds before they’re trusted again.',
  dotReacqYou: 'Keep driving. It turns green on its own.',

  // Lesson: the car button
  carIntro:
    'This button is at the bottom of the map. Its dot tells whether the app can hear the car. Tap a state.',
  carGreen: 'Green',
  carYellow: 'Yellow',
  carRed: 'Red',
  carDriving: 'Driving',
  carGreenMeans: 'The adapter is connected and the car answers. Without GPS the dot runs on the car’s speed.',
  carGreenYou: 'Drive as usual. Next time it connects by itself or with one tap on “Connect”.',
  carYellowMeans:
    'The app is connecting, or the engine is off. With a new car it first finds out how to talk to it, for up to 20 seconds.',
  carYellowYou: 'Switch on the ignition and wait.',
  carRedMeans:
    'No adapter was found, or the car hasn’t answered for a while. Without GPS the dot has only the phone to go on.',
  carRedYou: 'Tap the button to see what’s missing.',
  carDrivingMeans: 'A trip is on. The trip recorder in More keeps its log.',
  carDrivingYou: 'Drive as usual. The button reads “Vehicle” again when the car is parked.',
  carStaysRed: 'If it stays red',
  carCheckPort: 'The adapter sits in the diagnostic port under the dashboard.',
  carCheckIgnition: 'The ignition is on.',
  carCheckBluetooth: 'Bluetooth is on in the phone’s settings.',
  carCheckConnect: 'Tap Vehicle, then Connect.',

  // Lesson: driving through jamming
  jamIntro: 'Play a drive where GPS goes away and see what the app does on its own.',
  jamWithAdapter: 'With adapter',
  jamWithoutAdapter: 'Without adapter',
  jamPlay: 'Play the drive',
  jamPause: 'Pause',
  jamStageOk: 'GPS ok',
  jamStageJammed: 'Jammed',
  jamStageLater: '4 min',
  jamStageTurn: 'A turn',
  jamStageBack: 'GPS back',
  jamLastGps: 'Last GPS',
  jamCarTag: 'The car: where it really is',
  jamOkApp: 'GPS positions are compared with the car’s speed and turns, and they agree.',
  jamJammedApp:
    'The satellites are gone. The dot keeps moving on the car’s wheel speed and the phone’s turns.',
  jamLaterApp:
    'Small errors add up and the circle grows. When two roads run side by side and the app isn’t sure which you’re on, it shows the other one as a hollow ring.',
  jamLaterYou: 'Keep driving. If the dot is clearly on the wrong road when you stop, put the car on the map.',
  jamTurnApp: 'The turn fits only one of the two roads, so the ring goes and the circle shrinks.',
  jamTurnYou: 'Keep driving. Turns help the app by themselves.',
  jamBackApp:
    'The satellites are back. They’re compared with the car for a few seconds before the status turns green.',
  jamNoAdJammedApp:
    'Without the adapter the app can’t tell how far the car goes. The dot stays at the last good position and the circle grows fast.',
  jamNoAdJammedYou: 'You’re somewhere in the circle. Go by the street signs.',
  jamNoAdLaterApp: 'After a few minutes the circle covers the whole map, and the dot means little.',
  jamNoAdLaterYou: 'Connect the adapter before your next drive: it keeps the dot moving.',
  jamNoAdTurnApp: 'Turns alone can’t place the car without its speed.',
  jamNoAdTurnYou: 'Connect the adapter before your next drive.',
  jamNoAdBackApp: 'GPS is back. The dot jumps to the car once the positions check out.',

  // Lesson: putting the car on the map
  placeIntro:
    'Without GPS the dot can be missing or in the wrong place: on your first drive, as you set off or on the way. Then you show the app where the car is.',
  placeTabSet: 'Set the position',
  placeTabStart: 'When you set off',
  placeSetIntro:
    'No GPS, or the dot on the wrong road? Try it here: press and hold the map where the car is.',
  placeHoldHint: 'Press and hold where the car is',
  placePinBody: "Press “I'm here”, then move the map until the pin is exactly on the car.",
  placeStep1: 'Stop where it’s safe.',
  placeStep2:
    'Find out where you are: a house number, street sign, crossing, shop or other landmark. Or ask someone.',
  placeStep3:
    "Press and hold the map where the car is and choose “I'm here”, or tap “Set your position on the map”. Move the map until the pin is on the car, then tap ahead of it to show which way it faces. Be precise.",
  placeStartStep:
    'If the dot isn’t where the car is, answer “No”. Move the map until the pin is on the car, then tap ahead of it to show which way it faces.',
  placeStep4: 'Drive off safely. The app goes on from where you put the car.',
  placeDotTag: 'The app’s dot',
  placeCarTag: 'Your car',
  placeDone: 'Done. The dot goes on from where you put it.',
  placeAgain: 'Again',
  placeOnCar: 'The pin is on the car. Press Here.',
  placeWrongWay: 'The car faces up the road. Tap ahead of it, by the ring.',

  // Lesson: is the car where the dot is
  poseIntro:
    'Without GPS the app starts from where you parked. When Wi-Fi puts the car somewhere else, the app asks. Try answering here.',
  poseWifiTag: 'Wi-Fi says: {d} this way',
  poseYesTitle: 'The dot stays where you parked',
  poseYesBody: 'Wi-Fi is ignored. The dot sets off from your parking spot when you drive.',
  poseNoTitle: 'The dot moves to Wi-Fi’s guess',
  poseNoBody:
    'Wi-Fi is only a rough guess, so while the car stands the app asks you to show where it is: move the map, press “Here”, then show which way it faces.',
  poseAskAgain: 'Ask again',
  poseWhen: 'You set off without GPS, and Wi-Fi disagrees with where you parked.',
  poseNotSureLabel: 'Not sure',
  poseNotSure: 'Leave the question. The map still works, and the question goes away once GPS settles it.',

  // Lesson: planning a route
  routeIntro: 'Two ways to get there. Try both.',
  routeTabHold: 'Press and hold',
  routeTabSearch: 'Search',
  routeHoldHint: 'Press and hold anywhere on the map',
  routeSearchMore: 'In the app, recent destinations and the region’s biggest towns come next.',
  routeNoGpsLabel: 'No GPS',
  routeNoGps: 'Guidance keeps going: it follows the dot, not the satellites.',
  routeWrongTurnLabel: 'Wrong turn',
  routeWrongTurn: 'The app plans again by itself. Routes stay inside the downloaded region.',

  // Lesson: spoken directions
  voiceLessonVolumeNote:
    'Let go of the slider to hear a sample. This level is only for the lesson; your own volume is in Settings.',
  voiceIntro:
    'The speaker button beside the route’s distance is the voice. Tap it to mute. If your phone offers the choice, press and hold to choose where it plays: the phone or the car’s Bluetooth.',
  voiceSay: '“In {d}, turn right”',
  voiceSayCar: '“In {d}, turn right”, through the car’s speakers',
  voiceMuted: 'Muted: directions only on screen.',
  voiceSilent: 'Volume off: no voice, and no sound button on the map.',

  // Lesson: offline maps
  mapsIntro:
    'There’s no online map. One download per region holds the map, the roads that help find the car, and the address search. Try it: download a region and tap it. Your own maps stay as they are.',
  mapsKyiv: 'Kyiv Oblast',
  mapsLviv: 'Lviv Oblast',
  mapsOdesa: 'Odesa Oblast',
  mapsUkraine: 'Ukraine · the whole country',
  mapsLeaving: 'When you drive out of it',
  mapsLeavingBody: 'The map shows a card like this. It switches to a map you have, or offers the download.',
  mapsTipLabel: 'Tip',
  mapsTip: 'Download before the trip, on Wi-Fi. On the road the map needs no internet.',
  mapsRoutesLabel: 'Routes',
  mapsRoutes:
    'Routes stay inside the region on screen. For long trips, get the whole of Ukraine in one download.',
} as const;
