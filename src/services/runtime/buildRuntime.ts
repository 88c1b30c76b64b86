/*
 * Builds the services that live as long as the app and ties them together with subscriptions and
 * callbacks. Car link and sensors feed the recorder, wheel speed and position; position feeds the
 * routes, and a planned route goes back to position. Most services write their notes into the trip
 * log through the recorder, which is why it is built early. The order in buildRuntime matters:
 * where two services need each other, the earlier one gets a function that reads the later one
 * only when called. Followers of a state usually apply it once by hand and then on each change.
 */
import { EmulatedDrive } from '../../devtools/drive/emulatedDrive';
import { DrivingEmulator, type RoadDrive } from '../../devtools/emulator/drivingEmulator';
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import { RoadReader } from '../../nav/speed/roadReader';
import { onAppState } from '../../platform/appState';
import { forgiving, kvStore } from '../../platform/kvStore';
import { vehicleLink } from '../../platform/modules/vehicleLink';
import { type Observable, observable } from '../../platform/observable';
import { location } from '../../platform/permissions';
import { reports } from '../../platform/reports';
import { createTripFiles, removeOldArchive } from '../../triplog/tripFiles';
import { TripRecorder } from '../../triplog/tripRecorder';
import { NativeDiscovery } from '../../vehicle/adapters/discovery';
import { NativeTransport } from '../../vehicle/adapters/nativeTransport';
import { CanWheelSpeed } from '../../vehicle/can/canWheelSpeed';
import { isEmulated } from '../../vehicle/link/linkSnapshot';
import { VehicleLinkCore } from '../../vehicle/link/vehicleLinkCore';
import { createClock } from '../../vehicle/linkClock';
import { SensorService } from '../../vehicle/sensors/service';
import { LocationSession } from '../background/locationSession';
import { TripService } from '../background/tripService';
import { AppHealth } from '../health/appHealth';
import { tripUndo } from '../navigation/tripUndo';
import {
  activeCameras,
  activeRoadGraph,
  activeSearchIndex,
  onMapDownloadFailed,
  onMapDownloadStep,
  openActiveRoadGraph,
} from '../offline-map/offlineMaps';
import { CalibrationStore } from '../position/calibrationStore';
import { NavigatorService } from '../position/navigatorService';
import { navigatorInWorker } from '../position/navRuntime';
import { OnTheWay } from '../position/onTheWay';
import { PuckFeeder } from '../position/puck/puckFeeder';
import { jsLongTasks } from '../position/timing/longTasks';
import { sentryMetricSink } from '../reports/crashReports';
import { jsCommit } from '../reports/scriptSource';
import { adapterModel, TelemetryReporter } from '../reports/telemetryReporter';
import { deferTurn, RouteService } from '../routing/routeService';
import { ROUTER_CACHE_TILES } from '../routing/routeService/routerRoads';
import { TRIP_UPLOAD_ORIGIN } from '../settings/buildSettings';
import { applyDevSettings, devSettings, setDevSettings } from '../settings/devSettings';
import { PositionShareService } from '../sharing/positionShareService';
import { startUpdateCenter } from '../updates/updateCenter';
import { WakeSetup } from '../vehicle-wake/wakeSetup';
import { appInfo, phone } from './appInfo';
import { type AppRuntime, provideRuntime } from './appRuntime';
import { autoConnect, tryAutoConnect } from './autoConnect';
import { linkReporter } from './linkReports';
import { pruneTrips, startUploader } from './tripStorage';

/**
 * Link, recorder, wheel speed, position, routes and telemetry all take their time from this one
 * clock, in microseconds, so their times can be compared.
 */
const { nowUs } = vehicleLink;

/** Tiles kept in memory by each reader of the road graph. */
const CACHE_TILES = { phoneOnly: 64, limitsAndCameras: 24, emulatedDrive: 16 };

/** Lets the app have its services. A recording by hand that the end of the app cut off goes on with them. */
export function provideServices(): void {
  // getRuntime stores the built services before it calls this, so whatever the resumed recording
  // sets off can ask for them without a second build. The listeners for a trip's start are in
  // place by then too.
  provideRuntime(buildRuntime, ({ recorder }) => recorder.resumeManual());
}

/** Builds every service once, each after those it needs, and wires them to one another. Nothing is ever torn down. */
function buildRuntime(): AppRuntime {
  // The one state of the car's screen: setCarScreen writes it, while position, location session
  // and update center are given it to follow.
  const carScreen = observable(false);
  // No adapter connects before everything is built.
  const link = buildLink(() => emulatedDrive({ position, routes, recorder }));
  const sensors = new SensorService();
  const recorder = startRecorder(link, sensors);
  const can = buildCanWheelSpeed(link, sensors, recorder);
  const uploader = TRIP_UPLOAD_ORIGIN ? startUploader(TRIP_UPLOAD_ORIGIN, recorder) : null;
  // Nobody has the recorder yet, so only an archive left by an earlier run can be hit, not one
  // being packed now.
  removeOldArchive();
  pruneTrips(recorder, uploader);
  jsLongTasks.start();
  const onTheWay = new OnTheWay();
  // share needs position and so comes later. sharesPosition must therefore not be called before
  // share is assigned below, or it throws.
  const position = buildPosition(
    { link, sensors, recorder, can },
    { sharesPosition: () => share.sharesPosition(), poseBehind: onTheWay.behind },
  );
  const puckFeed = new PuckFeeder({ position });
  puckFeed.start();
  // The same set of services gets the stored settings now and each later patch through
  // setDevSettings, so a switch reaches the services that are already running.
  const switched = { link, can, position, note: recorder.note };
  applyDevSettings(switched);
  followCar(link, position);
  keepPositionAlive(position, recorder, carScreen);
  noteTrust(position, recorder);
  followTrip(onTheWay, position, recorder);
  // Position has to exist first: a plan is handed to it through onRoute, and resume may bring back
  // a route from the last run.
  const routes = startRoutes(position, recorder);
  const health = new AppHealth({ recorder });
  health.start();
  new LocationSession({ recorder, link, carScreen, note: recorder.note }).start();
  tellTripStart({ recorder, routes, position, health });
  const tripService = new TripService({ recorder, note: recorder.note });
  tripService.start();
  // Comes after tripService, whose notification it updates.
  const share = buildShare({ position, recorder, link }, tripService);
  sendFigures(link, sensors, recorder);
  reportEvents(link, recorder);
  startUpdateCenter({ recorder, routes, link, position, carScreen });

  return {
    link,
    sensors,
    recorder,
    uploader,
    position,
    puckFeed,
    routes,
    health,
    onTheWay,
    share,
    wakeSetup: new WakeSetup({ link, recorder, autoConnect }),
    getDevSettings: devSettings.get,
    canAuto: can.canAuto,
    canDiscovery: can.canDiscovery,
    canProbation: can.canProbation,
    setDevSettings: patch => setDevSettings(patch, switched),
    subscribeDevSettings: devSettings.subscribe,
    setCarScreen: carScreen.set,
  };
}

/** What is kept on every drive: a full disk must not end anything at 90 km/h. */
const patientStore = forgiving(kvStore);

type Services = Pick<AppRuntime, 'link' | 'sensors' | 'recorder' | 'position' | 'routes' | 'health'>;

function buildLink(makeRoadDrive: () => RoadDrive): VehicleLinkCore {
  // The core and the emulators share this clock, so emulated answers carry times on the same scale
  // as the link's own.
  const clock = createClock(nowUs);
  return new VehicleLinkCore({
    clock,
    store: patientStore,
    discovery: new NativeDiscovery(() => devSettings.get().showEmulators),
    // Called for each connection. Whatever is not an emulator goes to the native transport, which
    // is also told whether the adapter is a remembered one.
    createTransport: ({ id, transport }, remembered) =>
      transport === 'emulator'
        ? new DrivingEmulator(id, clock, makeRoadDrive)
        : new NativeTransport(id, transport, remembered),
  });
}

function emulatedDrive({
  position,
  routes,
  recorder,
}: Pick<Services, 'position' | 'routes' | 'recorder'>): RoadDrive {
  return new EmulatedDrive({
    routes,
    position: position.getSnapshot,
    turnsFromWheels: () => position.turnsFromWheels(),
    roads: new RoadReader({
      // Each reader opens the graph for itself with its own cache: 16 tiles here, against 64 for
      // phone-only positioning.
      open: () => openActiveRoadGraph(CACHE_TILES.emulatedDrive),
      activeKey: () => activeRoadGraph.current()?.key ?? null,
    }),
    ignoreGps: (truth, place) => position.setEmulatedDrive(truth, place),
    note: recorder.note,
  });
}

function startRecorder(link: VehicleLinkCore, sensors: SensorService): TripRecorder {
  // The recorder gets kvStore itself, unlike link, wheel speed and routes with their patientStore,
  // so it meets a failed write on its own.
  const recorder = new TripRecorder({
    link,
    sensors,
    nowUs,
    store: kvStore,
    files: createTripFiles(),
    // Asked anew each time, so the head names the car connected at that moment, not the one at the
    // app's start.
    appInfo: () => appInfo(link.getSnapshot()),
  });
  recorder.start();
  return recorder;
}

function buildCanWheelSpeed(
  link: VehicleLinkCore,
  sensors: SensorService,
  recorder: TripRecorder,
): CanWheelSpeed {
  // A function, because no adapter is connected yet when this is built, and another one may be
  // connected later.
  const model = () => adapterModel(link.getSnapshot());
  return new CanWheelSpeed({
    link,
    sensors,
    nowUs,
    store: patientStore,
    note: recorder.note,
    reports: {
      on: () => devSettings.get().carReports,
      adapterModel: model,
      // Another adapter or another commit makes another scope; without a commit the scope ends in
      // '|dev'.
      scope: () => `${model()}|${jsCommit() ?? 'dev'}`,
      send: reports.log.info,
    },
  });
}

function buildPosition(
  { link, sensors, recorder, can }: Pick<Services, 'link' | 'sensors' | 'recorder'> & { can: CanWheelSpeed },
  { sharesPosition, poseBehind }: { sharesPosition(): boolean; poseBehind(): void },
): NavigatorService {
  // Serves both the service and its worker. Positioning reads the road graph, so an error also
  // puts the active graph in doubt, as a route that finds no graph does in startRoutes.
  const error = (text: string) => {
    console.warn(text);
    reports.message(text, { level: 'error', tags: { feature: 'navigator' } });
    activeRoadGraph.doubt();
  };
  return new NavigatorService({
    link,
    sensors,
    nowUs,
    error,
    sharesPosition,
    poseBehind,
    permission: location,
    longTasks: jsLongTasks,
    ...navigatorInWorker(error),
    canSpeed: can.feed,
    calibration: new CalibrationStore(patientStore, phone),
    roadGraph: activeRoadGraph,
    openPhoneGraph: () => openActiveRoadGraph(CACHE_TILES.phoneOnly),
    openLimitGraph: () => openActiveRoadGraph(CACHE_TILES.limitsAndCameras),
    cameras: activeCameras,
    note: recorder.note,
    log: recorder.navEstimate,
    logMapMatch: recorder.navMapMatch,
  });
}

/** An emulated car's wheels need no calibration. */
function followCar(link: VehicleLinkCore, position: NavigatorService): void {
  const follow = () => position.setExactWheels(isEmulated(link.getSnapshot()));
  link.subscribe(follow);
  // The subscription tells only of later changes, so the present state is applied by hand.
  // Changing from an emulator to a real car sets the wheels back to not exact.
  follow();
}

function keepPositionAlive(
  position: NavigatorService,
  recorder: TripRecorder,
  carScreen: Observable<boolean>,
): void {
  // Either reason is enough: when a recording ends while the car's screen is on, position stays
  // alive. It is let go only when both are gone. A 'lingering' trip does not count as recording.
  const follow = () => position.setKeepAlive(carScreen.get() || recorder.getSnapshot().state === 'recording');
  recorder.subscribe(follow);
  carScreen.subscribe(() => {
    recorder.note(`car screen ${carScreen.get() ? 'on' : 'off'}`);
    follow();
  });
  follow();
}

/** The log tells how the satellites' standing changes on the way. */
function noteTrust(position: NavigatorService, recorder: TripRecorder): void {
  // Position changes far more often than its trust, so only a new value makes a line. A missing
  // position does not reset this: TRUSTED, none, TRUSTED is noted once.
  let noted: TrustState | null = null;
  position.subscribe(() => {
    const shown = position.getSnapshot();
    if (!shown || shown.trust === noted) return;
    noted = shown.trust;
    recorder.note(`gnss trust ${shown.trust} (±${Math.round(shown.accuracyM)} m)`);
  });
}

function followTrip(onTheWay: OnTheWay, position: NavigatorService, recorder: TripRecorder): void {
  position.subscribe(() => {
    const shown = position.getSnapshot();
    // A place set by hand counts as much as trusted satellites. With no position both comparisons
    // fail and nothing is cleared.
    if (shown?.trust === 'TRUSTED' || shown?.source === 'manual') onTheWay.clear();
  });
  recorder.subscribe(() => onTheWay.setRecording(recorder.getSnapshot().state === 'recording'));
}

function startRoutes(position: NavigatorService, recorder: TripRecorder): RouteService {
  const routes = new RouteService({
    position,
    nowUs,
    store: patientStore,
    note: recorder.note,
    openGraph: () => openActiveRoadGraph(ROUTER_CACHE_TILES),
    graphKey: activeRoadGraph.currentKey,
    places: activeSearchIndex,
    // The label lets a long task be put down to route planning when it holds up the JavaScript
    // thread.
    defer: (run, ms) => deferTurn(() => jsLongTasks.label('route slice', run), ms),
    onRoute(plan, key) {
      // Without a plan both calls pass null, so position drops the old route.
      position.setPhoneRoute(plan?.coordinates ?? null);
      // The legs go along with the key of the road graph they were planned on. A plan without a
      // key still gives position its line, but no roads.
      position.setRouteRoads(plan && key ? { key, legs: plan.legs } : null);
      if (plan && devSettings.get().showEmulators) logForEmulators(plan.coordinates);
    },
    log: {
      route: recorder.navRoute,
      point: recorder.navRoutePoint,
      maneuver: recorder.navRouteManeuver,
      stop: recorder.navRouteStop,
      progress: recorder.navRouteProgress,
    },
  });
  // Subscribed before resume, so that a route brought back from the last run is followed as well.
  routes.subscribe(() => {
    // When the route is over the snapshot may be null; stops is then empty, and tripUndo has no
    // stop left to offer back.
    const { failure, stops = [] } = routes.getSnapshot() ?? {};
    if (failure === 'no-road-graph') activeRoadGraph.doubt();
    tripUndo.follow(stops);
  });
  routes.resume();
  onAppState(state => {
    // Timers can be held up while the app is in the background, so routes and undo are woken on
    // the return to the front; other states change nothing here.
    if (state !== 'active') return;
    routes.wake();
    tripUndo.wake();
  });
  return routes;
}

/** Developers copy a route from the log into a drive of their own. */
function logForEmulators(line: readonly { lat: number; lon: number }[]): void {
  // Six decimals are about 0.1 m of latitude. Number drops the trailing zeros again: 50.4500004
  // becomes '50.450000' and then 50.45.
  const pairs = line.map(({ lat, lon }) => [Number(lat.toFixed(6)), Number(lon.toFixed(6))]);
  console.info(`zel-demo-route ${JSON.stringify(pairs)}`);
}

/** A trip file begins with what was there before it. */
function tellTripStart({
  recorder,
  routes,
  position,
  health,
}: Pick<Services, 'recorder' | 'routes' | 'position' | 'health'>): void {
  // Routes and position may have been at work long before the trip, and their earlier log lines
  // are not in the new file. So each repeats its present state at every start.
  recorder.tripStarted.on(() => {
    routes.logActiveRoute();
    position.logStorage();
    position.logSimulatedOutage();
    health.tripStarted();
  });
}

function buildShare(
  services: Pick<Services, 'position' | 'recorder' | 'link'>,
  { updateTripNotification }: TripService,
): PositionShareService {
  const { note } = services.recorder;
  const share = new PositionShareService({ ...services, notify: updateTripNotification, note });
  onAppState(state => state === 'active' && share.recheck());
  return share;
}

function sendFigures(link: VehicleLinkCore, sensors: SensorService, recorder: TripRecorder): void {
  // Telemetry counts in milliseconds: 2,500,000 µs become 2500.
  const telemetry = new TelemetryReporter({ sink: sentryMetricSink, nowMs: () => nowUs() / 1000 });
  const isRecording = () => recorder.getSnapshot().state === 'recording';
  link.subscribe(() => telemetry.onLink(link.getSnapshot()));
  // A fix may come without a speed. Only a finite number counts as one, so NaN is passed on as
  // false.
  sensors.gnss.on(({ speedMps }) => telemetry.onGnssFix(Number.isFinite(speedMps)));
  // Whether a trip is being recorded is asked at each batch, as it can change between two of them.
  sensors.imu.on(() => telemetry.onImuBatch(isRecording()));
  sensors.subscribe(() => telemetry.onSensors(sensors.getSnapshot(), isRecording()));
}

function reportEvents(link: VehicleLinkCore, recorder: TripRecorder): void {
  link.onLinkEvent(linkReporter(link));
  vehicleLink.addListener('onBluetoothState', ({ state }) => {
    reports.breadcrumb({ category: 'bluetooth', message: state });
    // Every state leaves a breadcrumb, but only 'poweredOn' goes further. The link hears of it
    // first; the auto-connect after it gives up at once if a device is still active and its link
    // is not in 'error'.
    if (state !== 'poweredOn') return;
    link.onBluetoothBack();
    tryAutoConnect();
  });
  recorder.events.on(message => {
    reports.breadcrumb({ category: 'trip-recorder', message });
    // The recorder's wording matters here: only a message that begins with 'recorder error' is
    // reported as an error, the others stay breadcrumbs.
    if (message.startsWith('recorder error')) reports.message(message, 'error');
  });
  onMapDownloadStep(message => reports.breadcrumb({ category: 'map-download', message }));
  // The region becomes a tag, by which reports can be searched; the other details go along as
  // extra data.
  onMapDownloadFailed((error, { region, ...extra }) =>
    reports.exception(error, { tags: { feature: 'map-download', map_region: region }, extra }),
  );
}
