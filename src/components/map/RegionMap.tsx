import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { MapStyle } from '../../config/mapStyle';
import { useMapStyle } from '../../config/packStyle';
import { useColorScheme } from '../../platform/display';
import { type Bounds, MapCamera, MapView } from '../../platform/map';
import { installedRegion } from '../../services/offline-map/installedMaps';
import { useMapPacks } from '../../services/offline-map/offlineMaps';
import { type Scheme, usePalette } from '../../theme/palette';
import { FirstMap } from './FirstMap';
import { MapCredit } from './MapCredit';

/** Near enough for street names. */
const STREET_ZOOM = 14.8;

/** The active region over the whole screen, or in its place the way to a first one. */
export function RegionMap() {
  const { bg } = usePalette();
  const { installed } = useMapPacks();
  const scheme = useColorScheme() === 'dark' ? 'dark' : 'light';
  const style = useMapStyle(scheme);
  const region = installedRegion(installed, installed.active);
  return (
    <View style={[StyleSheet.absoluteFill, { backgroundColor: bg }]}>
      {style && region ? (
        <RegionSurface style={style} bounds={region.bounds} scheme={scheme} />
      ) : (
        <FirstMap />
      )}
    </View>
  );
}

interface RegionSurfaceProps {
  style: MapStyle;
  bounds: Bounds;
  scheme: Scheme;
}

function RegionSurface({ style, bounds, scheme }: RegionSurfaceProps) {
  const [loaded, setLoaded] = useState(false);
  return (
    <>
      <MapView style={StyleSheet.absoluteFill} mapStyle={style} onStyleLoaded={() => setLoaded(true)}>
        <MapCamera initial={{ bounds, zoom: STREET_ZOOM }} />
      </MapView>
      <MapCredit at={{ bottom: 8, left: 18 }} scheme={scheme} start={loaded} />
    </>
  );
}
