/** Settings of the integrity judge. A "sigma" is the combined one of the two places compared. */
export const DEFAULT_INTEGRITY_CONFIG = {
  /** Fixes with longer gaps between them say nothing about each other. */
  continuityUs: 10_000_000,

  // How far the car can have come since another fix.
  /** Speedometers read low at most by this. */
  odometryScale: 1.05,
  /** Assumed while the car's speed was unknown. */
  maxSpeedMps: 55,
  /** Allowed all the time: the phone may be carried. */
  walkMps: 3,
  reachSigmas: 3,
  reachMarginM: 20,

  // Beyond this a fix is far from the dead reckoning.
  farSigmas: 8,
  farFloorM: 150,

  // Within this a fix is back on the dead reckoning.
  reacquireSigmas: 4,
  reacquireFloorM: 30,
  /** So many near fixes in a row end an episode, over at least `reacquireMinUs`. */
  reacquireFixes: 5,
  /** The near fixes that end an episode take at least this time. */
  reacquireMinUs: 4_000_000,
  /** A less certain hypothesis proves nothing: a spoofed stream will pass through it by chance. */
  reacquireSegmentSigmaM: 30,

  // A receiver's first fix may be an old one.
  /** The first fixes are doubted when others follow within so long. */
  firstGuessUs: 3_000_000,
  /** No guess by Wi-Fi or cell is off by more. Spoofers lead farther, mostly to an airport. */
  firstGuessOffM: 3000,
  /** The others are right once they have stood at one place for so long. */
  outlastedUs: 10_000_000,

  // Fixes must move as far as the car did.
  shapeMinM: 50,
  shapeWindowUs: 60_000_000,
  shapeScale: 0.05,
  shapeSigmas: 3,
  shapeMarginM: 15,

  // Over the first `vouchedM` with satellites fixes are compared with where they were so often.
  firstEveryM: 25,
  /** Only so long after the car has driven off: what leads the fixes aside more slowly hardly bends its heading. */
  firstForUs: 180_000_000,
  /** Some cars tell a speed that is too high by up to this share of it. */
  speedometerShare: 0.135,
  /** By how much shows in the first so many metres, but for such an error: what begins later is a drag. */
  readsHighAfterM: 250,
  readsHighError: 0.09,
  /** So many fixes in a row must lie wrong to so many places: one place alone may be the receiver's first guess. */
  strayedFixes: 2,
  strayedMarks: 2,

  // A stream of fixes that moved like the car for so long is true, wherever the dead reckoning thinks it is.
  verifyM: 200,
  /** In place of `verifyM` where the dead reckoning was sure when the episode began. */
  verifyConfirmedM: 2000,
  verifyTests: 3,
  /**
   * Who comes from out of the car's reach must move like it for longer than the fixes before did, once they had
   * for so long.
   */
  vouchedM: 1000,
  /** By so much longer: on an open road it is a spoofer who makes fixes leap, more often than the end of his work. */
  leaptScale: 1.3,
  /**
   * Such fixes must move like the car for so many times their way from the dead reckoning, too: that is seldom off by a
   * tenth of what it drove.
   */
  jumpScale: 10,
  /**
   * Unless the dead reckoning falls behind them by such a share of that way in each `verifyConfirmedM`: then it was led astray, and
   * they are true.
   */
  leftBehindShare: 0.15,
  /** A stream on its way to prove itself is compared with where it was so often. */
  proofEveryM: 100,
  /** A stream is compared with its past no farther back than this: the car's own track bends too much. */
  proofWindowM: 1500,
  proofWindowUs: 180_000_000,
  /** Where there is a map, so many of its fixes must lie on roads that run their way. */
  verifyRoadShare: 0.75,
  /**
   * A stream that was believed until it slipped away from the car has to move so far: a spoofer may hold it a kilometre
   * off. But true ones slip, too: `verifyM` is enough for one that did nothing else, on the roads or without a map.
   */
  verifySlippedM: 10_000,
  /** Unless so many of all its fixes lie on roads: a town's streets are dense enough for three quarters of any. */
  verifySlippedRoadShare: 0.9,
  /** So many fixes tell whether a stream turns and brakes with the car, or only follows it. */
  echoFixes: 5,
  /** Fixes that go so far while the car stands say that it is carried, by a ferry or a tow truck. */
  carriedM: 500,
  /** They say so sooner when the phone has felt a drive for so long. */
  towedM: 25,
  towedS: 3,
  /** Without that they may be true. No light is red for so long, but a ferry takes its time. */
  ferriedM: 100,
  ferriedUs: 120_000_000,

  /** Such a stream is back on a sure dead reckoning only within this many sigmas. */
  slipBackSigmas: 2,
  /** It is back on a less sure one when it also has made good this share of the way that it had slipped. */
  slipBackShare: 0.5,

  // Where the car tells nothing, fixes must not stand within so many metres while the phone is driven for so long and turns.
  stoodM: 30,
  drivenWhileStoodS: 30,
  turnedWhileStoodRad: 0.3,

  // And they must move like the phone.
  /** Refused fixes are true once they have driven on like the phone for so long. */
  agreedS: 10,
  /** After a jump they must have done so for so many times as long as the ones before, up to a limit. */
  agreedScale: 2,
  mostAgreedS: 300,
  /**
   * Unless they may be the true ones that return: a slow drag leads fixes aside by so much unnoticed, and by so much more in each
   * second since they last turned or stood as the phone did.
   */
  returnedM: 400,
  returnedMps: 2,
  /** The time for which a car stood with the ones before counts, up to so many times as long as they drove on like the phone. */
  knownScale: 10,
  /** After some were found out, the next fixes may be led aside as well, until they have driven on like the phone for so long. */
  longAgreedS: 100,
  /** Fixes of which no more lie on roads have left them. */
  offRoadShare: 0.5,
  /** Of which so many do are seldom false, whatever a phone feels that may lie loose. */
  onRoadShare: 0.9,
  /** Who has driven on like the phone for so long was with the car. */
  vouchedS: 60,

  goodAccuracyM: 50,
  regainAccuracyM: 30,
  loseAfterUs: 8_000_000,
  regainAfterUs: 5_000_000,
};

export type IntegrityConfig = typeof DEFAULT_INTEGRITY_CONFIG;
