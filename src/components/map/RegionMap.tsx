import { useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { type Box, entranceArea, entranceFeatures } from '../../config/mapNear';
import type { MapStyle } from '../../config/mapStyle';
import { useScreenStyle } from '../../config/screenStyle';
import { useColorScheme } from '../../platform/display';
import { type Bounds, MapCamera, MapView } from '../../platform/map';
import { installedRegion } from '../../services/offline-map/installedMaps';
import { activeCameras, activeSearchIndex, useMapPacks } from '../../services/offline-map/offlineMaps';
import { type Scheme, usePalette } from '../../theme/palette';
import { FirstMap } from './FirstMap';
import { CameraLayers } from './layers/CameraLayers';
import { EntranceLayers } from './layers/EntranceLayers';
import { MapCredit } from './MapCredit';

/** Near enough for street names. */
const STREET_ZOOM = 14.8;

/** The active region over the whole screen, or in its place the way to a first one. */
export function RegionMap() {
  const { bg } = usePalette();
  const { installed } = useMapPacks();
  const scheme = useColorScheme() === 'dark' ? 'dark' : 'light';
  const style = useScreenStyle(scheme);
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
  const { installed } = useMapPacks();
  const [loaded, setLoaded] = useState(false);
  const [area, setArea] = useState<Box | null>(null);
  const index = activeSearchIndex(installed);
  const entrances = useMemo(() => entranceFeatures(index, area), [index, area]);
  return (
    <>
      <MapView
        style={StyleSheet.absoluteFill}
        mapStyle={style}
        onStyleLoaded={() => setLoaded(true)}
        onRegionChanged={({ bounds = null, zoom = 0 }) =>
          setArea(before => entranceArea(before, bounds, zoom))
        }
      >
        <MapCamera initial={{ bounds, zoom: STREET_ZOOM }} />
        <EntranceLayers entrances={entrances} near={null} />
        <CameraLayers cameras={activeCameras(installed)?.index.cameras ?? null} />
      </MapView>
      <MapCredit at={{ bottom: 8, left: 18 }} scheme={scheme} start={loaded} />
    </>
  );
}
