import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { type MapControlHandle, MapSurface } from '../components/map/MapSurface';
import { useHeadingUp, useMoving } from '../components/map/orientation/headingUp';
import { I18nProvider } from '../i18n/provider';
import { nowMs } from '../platform/clock';
import type { Insets } from '../platform/display';
import { carPlay } from '../platform/modules/carScreen';
import { PositionProvider } from '../providers/position';
import { useRuntime } from '../providers/runtime';
import { CarSpeedPill } from './CarSpeedPill';
import { ensureCarPlaySession } from './runCarScreen';
import { useCarCamera } from './useCarCamera';

const DRAWN_WITHIN_MS = 10_000;
const PILL_MARGIN = 8;

/** What the car says of its screen. */
export interface CarMapProps {
  dark?: boolean;
  /** What the car's own panels cover, in points. */
  insets?: Partial<Insets>;
  /** How much larger than a phone's the car's screen draws. */
  scale?: number;
  /** Zoom levels by which the camera follows nearer. */
  zoom?: number;
  /** The car shows a camera's limit itself. */
  cameraSign?: boolean;
  /** Points that the speed keeps from the right edge, in place of the inset. */
  speedRight?: number;
}

/** The map on the car's own screen, with all that it needs around it. */
export function CarMapRoot(props: CarMapProps) {
  return (
    <I18nProvider>
      <PositionProvider gnss={false}>
        <CarMap {...props} />
      </PositionProvider>
    </I18nProvider>
  );
}

export function CarMap({
  dark = false,
  insets = {},
  scale = 1,
  zoom = 0,
  cameraSign = false,
  speedRight,
}: CarMapProps) {
  const control = useRef<MapControlHandle>(null);
  const { mode, zoomShift } = useCarCamera(useMoving(), control);
  const [isCarPlay] = useState(() => carPlay?.isConnected() ?? false);
  useEffect(() => {
    if (isCarPlay) ensureCarPlaySession();
  }, [isCarPlay]);

  const { top = 0, right = 0, bottom = 0, left = 0 } = insets;
  const covered = {
    top: Math.round(top),
    right: Math.round(right),
    bottom: Math.round(bottom),
    left: Math.round(left),
  };
  return (
    <>
      <MapSurface
        camera={{
          mode,
          headingUpRad: useHeadingUp(null),
          zoomShift: zoom + zoomShift,
          insets: covered,
          headingUpDotAt: 0.85,
        }}
        scheme={dark ? 'dark' : 'light'}
        carScreen={{ scale, guidelineSizes: true }}
        creditAt={null}
        onReady={useDrawWatch()}
        control={control}
      />
      {isCarPlay ? (
        <CarSpeedPill at={pillAt(covered, speedRight)} dark={dark} cameraSign={cameraSign} />
      ) : null}
    </>
  );
}

/** Below the car's panels, where there is one at the top; else in the free corner beside them. */
function pillAt({ top, right, bottom, left }: Insets, speedRight = right) {
  return top > 0
    ? { left: left + PILL_MARGIN, bottom: bottom + PILL_MARGIN }
    : { right: Math.round(speedRight) + PILL_MARGIN, top: top + PILL_MARGIN };
}

/** Notes how long the car waits for its map; returns what to call when the map is drawn. */
function useDrawWatch(): () => void {
  const { recorder } = useRuntime();
  const [madeMs] = useState(nowMs);
  const isDrawn = useRef(false);
  const note = useEffectEvent((text: string) => recorder.note(`car map: ${text} after it was made`));
  useEffect(() => {
    const timer = setTimeout(() => {
      if (!isDrawn.current) note(`not drawn ${DRAWN_WITHIN_MS / 1000} s`);
    }, DRAWN_WITHIN_MS);
    return () => clearTimeout(timer);
  }, []);
  return () => {
    if (isDrawn.current) return;
    isDrawn.current = true;
    recorder.note(`car map: drawn ${Math.round(nowMs() - madeMs)} ms after it was made`);
  };
}
