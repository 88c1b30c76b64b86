import type { LatLon } from '../../../nav/geo/frame';
import { nowMs } from '../../../platform/clock';
import type { Insets } from '../../../platform/display';
import type { CameraMove, MapCameraHandle, MapRegion } from '../../../platform/map';
import type { RouteSnapshot } from '../../../services/routing/routeSnapshot';
import type { PlacingStep } from '../placingSteps';
import {
  boundsOf,
  FRAME_KEEPS_BETWEEN,
  FRAME_PADDING,
  fittedPadding,
  framedCamera,
  type Size,
} from './cameraMath';
import type { CameraMode } from './cameraMode';
import type { ModeCamera } from './followCamera';

/** What the screen wants of the camera, as last drawn. */
export interface CameraWish {
  mapReady: boolean;
  mode: CameraMode;
  /** The one that the map shows for it, and its camera. */
  shownMode: CameraMode;
  modeCamera: ModeCamera | null;
  /** Degrees that should be at the top; null when nobody knows. */
  askedBearing: number | null;
  placing: PlacingStep;
  placeFrom: LatLon | null;
  /** Another number each time the whole route is to be shown. */
  overview: number | null;
  route: Pick<RouteSnapshot, 'plan' | 'alternatives'> | null;
  ghostView: boolean;
  position: LatLon | null;
  /** Where the satellites put the car while they are not believed. */
  ghost: LatLon | null;
  view: Size;
  /** What cards cover; without it the usual room stays free. */
  framePadding?: Insets;
  /** The middle of the map while the car is being placed. */
  onCenter?(center: LatLon): void;
  onUserInteraction(): void;
  log?(text: string): void;
}

const FREE_ZOOM = 15.5;
const FREE_MS = 600;
const FRAME_MS = 900;
const PLACING = { zoom: 18, durationMs: 500 };
/** A map that the driver took over lies flat as soon as the finger has left it. */
const FLATTEN = { afterMs: 80, durationMs: 300 };

const NOTE_EVERY_MS = { settled: 15_000, off: 3000 };
const SETTLED_BEARING_DEG = 20;
const SETTLED_PITCH_DEG = 10;

/** Gives the camera its single moves, those beside following the car, and learns what the driver's fingers do. */
export class CameraDirector {
  private wish: CameraWish | null = null;
  private framedOverview: number | null = null;
  /** Fingers moved a camera that followed: the free view begins where they left it. */
  private leftByGesture = false;
  private flattens = false;
  private flattenTimer: ReturnType<typeof setTimeout> | undefined;
  /** The map is still on its way to where the car's place was begun. */
  private glidesToCar = false;
  private lastRegion: MapRegion | null = null;
  private notedMs = Number.NEGATIVE_INFINITY;

  constructor(private readonly camera: () => MapCameraHandle | null) {}

  /** Call after each drawing. The order matters: a later move takes the place of an earlier one. */
  update(wish: CameraWish): void {
    const before = this.wish;
    this.wish = wish;
    this.noteChanges(before, wish);
    if (wish.placing && (wish.placing !== before?.placing || wish.placeFrom !== before.placeFrom)) {
      this.startPlacing(wish);
    }
    if (wish.mode !== before?.mode) this.changeMode(wish);
    if (wish.mapReady && wish.overview !== this.framedOverview) this.frameRoute(wish);
    const hadGhost = before?.ghostView && before.ghost !== null;
    if (wish.ghostView && wish.ghost && wish.position && !hadGhost) this.frame([wish.position, wish.ghost]);
  }

  dispose(): void {
    clearTimeout(this.flattenTimer);
  }

  regionChanging(region: MapRegion): void {
    clearTimeout(this.flattenTimer);
    if (!region.byUser) return;
    // Also while it still glides after the finger: "here" is the place under the pin at that moment.
    this.tellCenter(region);
    this.takeOver();
    this.wish?.onUserInteraction();
  }

  regionChanged(region: MapRegion): void {
    this.lastRegion = region;
    this.glidesToCar = false;
    this.tellCenter(region);
    this.noteBearing(region);
    if (!this.flattens) return;
    clearTimeout(this.flattenTimer);
    this.flattenTimer = setTimeout(() => {
      this.flattens = false;
      this.stopAt({ pitch: 0, durationMs: FLATTEN.durationMs });
    }, FLATTEN.afterMs);
  }

  /** The map view stopped following because of a finger. */
  followEnded(): void {
    this.takeOver();
    this.wish?.onUserInteraction();
  }

  /** A gesture that never touched the map view, such as one on the car's own screen. */
  outsideGesture(): void {
    if (this.wish?.modeCamera) this.leftByGesture = true;
  }

  private tellCenter({ center }: MapRegion): void {
    const { placing, onCenter } = this.wish ?? {};
    if (placing === 'position' && center) onCenter?.(center);
  }

  private takeOver(): void {
    const { modeCamera } = this.wish ?? {};
    if (!modeCamera) return;
    this.leftByGesture = true;
    this.flattens ||= modeCamera.pitch > 0;
  }

  private startPlacing({ placing, placeFrom, onCenter, log }: CameraWish): void {
    const flat = { pitch: 0, bearing: 0, durationMs: PLACING.durationMs };
    if (placing === 'position') {
      log?.(`camera placing from ${viewText(this.lastRegion)}`);
      this.stopAt({ ...flat, zoom: PLACING.zoom, ...(placeFrom && { center: placeFrom }) });
      if (!placeFrom) return;
      // The movement that this one ended has just told where it stopped.
      onCenter?.(placeFrom);
      this.glidesToCar = true;
    } else if (!this.glidesToCar) {
      this.stopAt(flat);
    }
  }

  private changeMode({ mode, ghostView, placing }: CameraWish): void {
    if (mode !== 'free') {
      this.flattens = false;
      clearTimeout(this.flattenTimer);
      return;
    }
    const isLeftAlone = this.leftByGesture || ghostView || placing !== null;
    this.leftByGesture = false;
    if (!isLeftAlone) this.stopAt({ zoom: FREE_ZOOM, pitch: 0, durationMs: FREE_MS });
  }

  private frameRoute({ overview, route, mode }: CameraWish): void {
    this.framedOverview = overview;
    // A map that became ready late, or is there again after its region was renewed, goes on following.
    if (overview === null || mode !== 'free' || !route?.plan) return;
    const plans = [route.plan, ...(route.alternatives ?? []).map(({ plan }) => plan)];
    this.frame(plans.flatMap(({ coordinates }) => coordinates));
  }

  private frame(places: LatLon[]): void {
    if (places.length < 2 || !this.wish) return;
    const { view, framePadding } = this.wish;
    const padding = framePadding
      ? fittedPadding(framePadding, view, FRAME_KEEPS_BETWEEN)
      : fittedPadding(FRAME_PADDING, view);
    const target = framedCamera(boundsOf(places), padding, view);
    this.camera()?.ease({ ...target, bearing: 0, pitch: 0, padding, durationMs: FRAME_MS });
  }

  private stopAt(move: CameraMove): void {
    this.camera()?.stop(move);
  }

  private noteChanges(before: CameraWish | null, wish: CameraWish): void {
    const text = modeText(wish);
    if (!before || text !== modeText(before)) wish.log?.(text);
    if (!before) return;
    if (before.ghostView !== wish.ghostView) wish.log?.(`camera ghost view ${wish.ghostView ? 'on' : 'off'}`);
    if (before.placing !== wish.placing) wish.log?.(`camera placing ${wish.placing ?? 'off'}`);
  }

  /** Whether the map turns with the car, seldom while it does and more often while it doesn't. */
  private noteBearing({ bearing, pitch = 0, zoom }: MapRegion): void {
    const { log, shownMode, askedBearing, modeCamera, ghostView } = this.wish ?? {};
    if (!log || shownMode !== 'follow-heading' || !modeCamera) return;
    if (bearing === undefined || askedBearing === null || askedBearing === undefined) return;
    const offDeg = Math.abs(((((bearing - askedBearing + 540) % 360) + 360) % 360) - 180);
    const isSettled =
      offDeg <= SETTLED_BEARING_DEG && Math.abs(pitch - modeCamera.pitch) <= SETTLED_PITCH_DEG;
    if (nowMs() - this.notedMs < (isSettled ? NOTE_EVERY_MS.settled : NOTE_EVERY_MS.off)) return;
    this.notedMs = nowMs();
    const rounded = [bearing, askedBearing, pitch].map(Math.round);
    log(
      `camera heading-up: map bearing ${rounded[0]}°, asked ${rounded[1]}°; tilt ${rounded[2]}°` +
        (zoom === undefined ? '' : `, zoom ${zoom.toFixed(1)}`) +
        (ghostView ? ', ghost view' : ''),
    );
  }
}

function modeText({ mode, shownMode, askedBearing }: CameraWish): string {
  if (shownMode !== mode) return `camera ${mode} shown as ${shownMode}: moving, no direction known`;
  const isLost = mode === 'follow-heading' && askedBearing === null;
  return `camera ${mode}${isLost ? ': no direction known, the map keeps its bearing' : ''}`;
}

function viewText(region: MapRegion | null): string {
  if (region?.bearing === undefined || region.zoom === undefined) return 'an unknown view';
  const { pitch = 0, bearing, zoom } = region;
  return `tilt ${Math.round(pitch)}°, bearing ${Math.round(bearing)}°, zoom ${zoom.toFixed(1)}`;
}
