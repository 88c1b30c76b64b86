import type { LatLon } from '../src/nav/geo/frame';

/** What the satellites, or Wi-Fi in their place, tell the phone each second. */
export interface PhoneView {
  at: LatLon;
  accuracyM: number;
  /** Wi-Fi knows no speed. */
  fromWifi: boolean;
  /** Metres north by which a spoofer moves the car. */
  spoofedM: number;
  /** No satellites at all. */
  jammed?: boolean;
}

/** A whole drive, with the car's place at even steps of time. */
export interface TimedDrive {
  /** Wall-clock milliseconds. */
  startMs: number;
  stepMs: number;
  /** The headings are not wrapped: two full turns to the right are 4π. */
  moments: (LatLon & { headingRad: number; speedMps: number })[];
}

declare global {
  /** The phone in the car, which tests put on a road. */
  var phone: {
    view: PhoneView | null;
    /** The car drives along this line as fast as told, or as its emulated adapter says. */
    drive(line: readonly LatLon[], speedMps?: number): void;
    /** The car drives by the clock, whatever the app makes of it. */
    follow(drive: TimedDrive): void;
    drivenM: number;
    /** By how much its clock is ahead of the satellites'. */
    clockAheadMs: number;
    /** Hours that the driver is away pass at once. */
    wait(ms: number): void;
    /** How long the page has listened to it: all else that it does is no work of the app's. */
    heardMs: number;
  };
}

/** For `page.addInitScript`: gives the page a phone's satellites and motion sensors, as the browser would. */
export function installPhone(): void {
  const METRES_PER_DEGREE = 111_195;
  const RAD_PER_DEGREE = Math.PI / 180;
  const FEELS_EVERY_MS = 20;
  const watchers = new Map<number, PositionCallback>();
  let lastWatch = 0;
  let line: readonly LatLon[] = [];
  let ends: number[] = [];
  /** Where the line last put the car. */
  let placed: LatLon | null = null;
  let timed: TimedDrive | null = null;
  /** Until then the car has driven, and the phone has felt it. */
  let feltMs = performance.now();
  let headingRad = 0;
  let speedMps = 0;
  let pace: number | undefined;

  const metresBetween = (a: LatLon, b: LatLon): [east: number, north: number] => [
    (b.lon - a.lon) * METRES_PER_DEGREE * Math.cos(a.lat * RAD_PER_DEGREE),
    (b.lat - a.lat) * METRES_PER_DEGREE,
  ];
  const pointAt = (alongM: number): LatLon => {
    const next = Math.max(
      1,
      ends.findIndex(end => end >= alongM),
    );
    const [from, to] = [line[next - 1], line[next]];
    const share = (alongM - ends[next - 1]) / (ends[next] - ends[next - 1]);
    return { lat: from.lat + share * (to.lat - from.lat), lon: from.lon + share * (to.lon - from.lon) };
  };

  const now = Date.now;
  let passedMs = 0;
  Date.now = () => now() + passedMs;

  globalThis.phone = {
    view: null,
    drivenM: 0,
    clockAheadMs: 0,
    heardMs: 0,
    wait(ms) {
      passedMs += ms;
    },
    drive(way, speedMps) {
      line = way;
      pace = speedMps;
      ends = [0];
      for (let i = 1; i < way.length; i++)
        ends.push(ends[i - 1] + Math.hypot(...metresBetween(way[i - 1], way[i])));
      phone.drivenM = 0;
      placed = null;
    },
    follow(drive) {
      timed = drive;
      driveByClock(drive);
    },
  };

  const tellPage = (tell: () => void) => {
    const startMs = performance.now();
    tell();
    phone.heardMs += performance.now() - startMs;
  };
  const tellFix = (only = [...watchers.values()]) => {
    const { view } = phone;
    if (!view || view.jammed) return;
    const { at, accuracyM, fromWifi, spoofedM } = view;
    const coords = {
      latitude: at.lat + spoofedM / METRES_PER_DEGREE,
      longitude: at.lon,
      accuracy: accuracyM,
      altitude: null,
      altitudeAccuracy: null,
      speed: fromWifi ? null : speedMps,
      heading: fromWifi || speedMps < 0.5 ? null : (((headingRad / RAD_PER_DEGREE) % 360) + 360) % 360,
    };
    const timestamp = Date.now() - (performance.now() - feltMs) - phone.clockAheadMs;
    for (const tell of only) tellPage(() => tell({ coords, timestamp } as GeolocationPosition));
  };
  navigator.geolocation.watchPosition = tell => {
    watchers.set(++lastWatch, tell);
    setTimeout(() => tellFix([tell]));
    return lastWatch;
  };
  navigator.geolocation.clearWatch = watch => void watchers.delete(watch);

  /** Answers by how much the car has turned since it was last asked. */
  const driveByClock = ({ startMs, stepMs, moments }: TimedDrive, nowMs = Date.now()): number => {
    const steps = Math.min(Math.max((nowMs - startMs) / stepMs, 0), moments.length - 1.001);
    const [from, to] = moments.slice(Math.floor(steps));
    const between = (a: number, b: number) => a + (steps % 1) * (b - a);
    const at = { lat: between(from.lat, to.lat), lon: between(from.lon, to.lon) };
    phone.view = { accuracyM: 6, fromWifi: false, spoofedM: 0, ...phone.view, at };
    speedMps = between(from.speedMps, to.speedMps);
    const beforeRad = headingRad;
    headingRad = between(from.headingRad, to.headingRad);
    return headingRad - beforeRad;
  };
  const driveLine = (view: PhoneView, seconds: number): number => {
    // At a red light the search along the line would be a good part of all that the page does.
    if (speedMps === 0 && view.at === placed) return 0;
    phone.drivenM = Math.min(phone.drivenM + speedMps * seconds, ends.at(-1)! - 5);
    placed = pointAt(phone.drivenM);
    view.at = placed;
    // A car rounds its corners.
    const [east, north] = metresBetween(pointAt(Math.max(0, phone.drivenM - 4)), pointAt(phone.drivenM + 4));
    const next = Math.atan2(east, north);
    const turn = Math.atan2(Math.sin(next - headingRad), Math.cos(next - headingRad));
    headingRad = next;
    return speedMps > 0 ? turn / seconds : 0;
  };

  const feel = (atMs: number): void => {
    const seconds = FEELS_EVERY_MS / 1000;
    const { view } = phone;
    let turnRadPerS = 0;
    if (timed) turnRadPerS = driveByClock(timed, Date.now() - performance.now() + atMs) / seconds;
    else {
      speedMps = pace ?? globalThis.__getRuntime?.().link.getSnapshot().lastSpeed?.speedMps ?? 0;
      if (view && line.length > 1) turnRadPerS = driveLine(view, seconds);
    }
    // The road shakes a phone in a car that drives.
    const shakenMps2 = speedMps > 0.5 ? 0.6 * (Math.random() < 0.5 ? -1 : 1) : 0;
    const lying = { x: 0, y: 0, z: 9.81 + shakenMps2 };
    const reading = {
      rotationRate: { alpha: 0, beta: 0, gamma: -turnRadPerS / RAD_PER_DEGREE },
      acceleration: { x: 0, y: 0, z: shakenMps2 },
      accelerationIncludingGravity: lying,
      interval: FEELS_EVERY_MS,
    };
    const event = new DeviceMotionEvent('devicemotion', reading);
    Object.defineProperty(event, 'timeStamp', { value: atMs });
    tellPage(() => dispatchEvent(event));
  };
  // A computer's browser says once that it feels nothing. Where that came first, the app would take the phone for deaf.
  addEventListener('devicemotion', event => {
    if (event.isTrusted) event.stopImmediatePropagation();
  });
  // What was felt while the page was busy arrives late, but all of it, and before a fix that tells where the car is by then.
  const feelOn = () => {
    for (const nowMs = performance.now(); feltMs + FEELS_EVERY_MS <= nowMs; feltMs += FEELS_EVERY_MS) {
      feel(feltMs + FEELS_EVERY_MS);
    }
  };
  setInterval(feelOn, FEELS_EVERY_MS);
  setInterval(() => {
    feelOn();
    tellFix();
  }, 1000);
}
