import { StyleSheet, View } from 'react-native';
import { useHasUsableMap } from '../../config/packStyle';
import { usePosition } from '../../providers/position';
import { useRecorderSnapshot, useRouteSnapshot, useRuntime } from '../../providers/runtime';
import { usePalette } from '../../theme/palette';
import { useCameraMode } from './camera/useCameraMode';
import { FirstMap } from './FirstMap';
import { MapSurface } from './MapSurface';
import { useHeadingUp } from './orientation/headingUp';

/** The active region over the whole screen, or in its place the way to a first one. */
export function RegionMap() {
  const { bg } = usePalette();
  return (
    <View style={[StyleSheet.absoluteFill, { backgroundColor: bg }]}>
      {useHasUsableMap() ? <FollowingMap /> : <FirstMap />}
    </View>
  );
}

/** Room for the ends of a route. */
const FRAME_PADDING = { top: 60, bottom: 60, left: 60, right: 60 };

/** The map with the camera that a drive needs, and nothing over it. */
function FollowingMap() {
  const { recorder } = useRuntime();
  const position = usePosition();
  const trip = useRecorderSnapshot().state;
  const note = (text: string) => recorder.note(text);
  const camera = useCameraMode({
    recording: trip === 'recording',
    onTrip: trip === 'recording' || trip === 'lingering',
    speedMps: position?.speedMps,
    route: useRouteSnapshot(),
    log: note,
  });
  return (
    <MapSurface
      mode={camera.cameraMode}
      overview={camera.overview}
      headingUpRad={useHeadingUp(position, null)}
      ghostView={false}
      framePadding={FRAME_PADDING}
      pin={null}
      onUserInteraction={camera.onGesture}
      onLongPress={() => {}}
      logCamera={note}
    />
  );
}
