import { useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { finishStyle } from '../../config/mapFinish';
import { useT } from '../../i18n/provider';
import { useColorScheme } from '../../platform/display';
import { MapCamera, MapView } from '../../platform/map';
import { useMapPacks } from '../../services/offline-map/offlineMaps';
import { usePalette } from '../../theme/palette';
import { type ActiveRegion, readActiveRegion } from './activeRegion';
import { FirstMap } from './FirstMap';
import { MapCredit } from './MapCredit';

/** Near enough for street names. */
const STREET_ZOOM = 14.8;

/** The active region over the whole screen, or in its place the way to a first one. */
export function RegionMap() {
  const { bg } = usePalette();
  const { installed } = useMapPacks();
  const region = useMemo(() => readActiveRegion(installed), [installed]);
  return (
    <View style={[StyleSheet.absoluteFill, { backgroundColor: bg }]}>
      {region ? <RegionSurface region={region} /> : <FirstMap />}
    </View>
  );
}

function RegionSurface({ region: { style, world, bounds } }: { region: ActiveRegion }) {
  const scheme = useColorScheme() === 'dark' ? 'dark' : 'light';
  const { language } = useT();
  const [loaded, setLoaded] = useState(false);
  const mapStyle = useMemo(
    () => finishStyle(style, { scheme, world, language }),
    [style, scheme, world, language],
  );
  return (
    <>
      <MapView style={StyleSheet.absoluteFill} mapStyle={mapStyle} onStyleLoaded={() => setLoaded(true)}>
        <MapCamera initial={{ bounds, zoom: STREET_ZOOM }} />
      </MapView>
      <MapCredit at={{ bottom: 8, left: 18 }} scheme={scheme} start={loaded} />
    </>
  );
}
