import type { LatLon } from '../../../nav/geo/frame';
import { nowMs } from '../../../platform/clock';
import type { CameraMove, MapCameraHandle, MapRegion } from '../../../platform/map';
import type { RouteSnapshot } from '../../../services/routing/routeSnapshot';
import type { MapPlacing } from '../placingSteps';
import {
  boundsOf,
  FRAME_KEEPS_BETWEEN,
  FRAME_PADDING,
  fittedPadding,
  framedCamera,
  type Size,
} from './cameraMath';
import type { CameraMode } from './cameraMode';
import type { CameraWish } from './cameraWish';
import type { ModeCamera } from './followCamera';

/** What the screen wishes, and what the car and the map were at when it was last drawn. */
export interface CameraMoment extends CameraWish {
  mapReady: boolean;
  /** The mode that the map shows for the one wished, and its camera. */
  shownMode: CameraMode;
  modeCamera: ModeCamera | null;
  /** Degrees that should be at the top; null when nobody knows. */
  askedBearing: number | null;
  placing?: MapPlacing;
  route: Pick<RouteSnapshot, 'plan' | 'alternatives'> | null;
  position: LatLon | null;
  /** Where the satellites put the car while they are not believed. */
  ghost: LatLon | null;
  view: Size;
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
  private moment: CameraMoment | null = null;
  private framedOverview: number | null | undefined;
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
  update(moment: CameraMoment): void {
    const before = this.moment;
    this.moment = moment;
    const { mode, placing, mapReady, overview, ghostView, ghost, position } = moment;
    this.noteChanges(before, moment);
    const isPlacingAnew = placing?.step !== before?.placing?.step || placing?.from !== before?.placing?.from;
    if (placing?.step && isPlacingAnew) this.startPlacing(placing);
    if (mode !== before?.mode) this.changeMode(moment);
    if (mapReady && overview !== this.framedOverview) this.frameRoute(moment);
    const hadGhost = before?.ghostView && before.ghost !== null;
    if (ghostView && ghost && position && !hadGhost) this.frame([position, ghost]);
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
    this.moment?.onGesture?.();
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
    this.moment?.onGesture?.();
  }

  /** A gesture that never touched the map view, such as one on the car's own screen. */
  outsideGesture(): void {
    if (this.moment?.modeCamera) this.leftByGesture = true;
  }

  private tellCenter({ center }: MapRegion): void {
    const { placing } = this.moment ?? {};
    if (placing?.step === 'position' && center) placing.setCenter(center);
  }

  private takeOver(): void {
    const { modeCamera } = this.moment ?? {};
    if (!modeCamera) return;
    this.leftByGesture = true;
    this.flattens ||= modeCamera.pitch > 0;
  }

  private startPlacing({ step, from, setCenter }: MapPlacing): void {
    const flat = { pitch: 0, bearing: 0, durationMs: PLACING.durationMs };
    if (step === 'position') {
      this.moment?.log?.(`camera placing from ${viewText(this.lastRegion)}`);
      this.stopAt({ ...flat, zoom: PLACING.zoom, ...(from && { center: from }) });
      if (!from) return;
      // The movement that this one ended has just told where it stopped.
      setCenter(from);
      this.glidesToCar = true;
    } else if (!this.glidesToCar) {
      this.stopAt(flat);
    }
  }

  private changeMode({ mode, ghostView, placing }: CameraMoment): void {
    if (mode !== 'free') {
      this.flattens = false;
      clearTimeout(this.flattenTimer);
      return;
    }
    const isLeftAlone = this.leftByGesture || ghostView || placing?.step;
    this.leftByGesture = false;
    if (!isLeftAlone) this.stopAt({ zoom: FREE_ZOOM, pitch: 0, durationMs: FREE_MS });
  }

  private frameRoute({ overview, route, mode }: CameraMoment): void {
    this.framedOverview = overview;
    // A map that became ready late, or is there again after its region was renewed, goes on following.
    if (overview == null || mode !== 'free' || !route?.plan) return;
    const plans = [route.plan, ...(route.alternatives ?? []).map(({ plan }) => plan)];
    this.frame(plans.flatMap(({ coordinates }) => coordinates));
  }

  private frame(places: LatLon[]): void {
    if (places.length < 2 || !this.moment) return;
    const { view, framePadding } = this.moment;
    const padding = framePadding
      ? fittedPadding(framePadding, view, FRAME_KEEPS_BETWEEN)
      : fittedPadding(FRAME_PADDING, view);
    const target = framedCamera(boundsOf(places), padding, view);
    this.camera()?.ease({ ...target, bearing: 0, pitch: 0, padding, durationMs: FRAME_MS });
  }

  private stopAt(move: CameraMove): void {
    this.camera()?.stop(move);
  }

  private noteChanges(before: CameraMoment | null, now: CameraMoment): void {
    const text = modeText(now);
    if (!before || text !== modeText(before)) now.log?.(text);
    if (!before) return;
    if (before.ghostView !== now.ghostView) now.log?.(`camera ghost view ${now.ghostView ? 'on' : 'off'}`);
    const [stepBefore, step] = [before, now].map(({ placing }) => placing?.step ?? 'off');
    if (stepBefore !== step) now.log?.(`camera placing ${step}`);
  }

  /** Whether the map turns with the car, seldom while it does and more often while it doesn't. */
  private noteBearing({ bearing, pitch = 0, zoom }: MapRegion): void {
    const { log, shownMode, askedBearing, modeCamera, ghostView } = this.moment ?? {};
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

function modeText({ mode, shownMode, askedBearing }: CameraMoment): string {
  if (shownMode !== mode) return `camera ${mode} shown as ${shownMode}: moving, no direction known`;
  const isLost = mode === 'follow-heading' && askedBearing === null;
  return `camera ${mode}${isLost ? ': no direction known, the map keeps its bearing' : ''}`;
}

function viewText(region: MapRegion | null): string {
  if (region?.bearing === undefined || region.zoom === undefined) return 'an unknown view';
  const { pitch = 0, bearing, zoom } = region;
  return `tilt ${Math.round(pitch)}°, bearing ${Math.round(bearing)}°, zoom ${zoom.toFixed(1)}`;
}
