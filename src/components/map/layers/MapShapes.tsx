import type { FeatureCollection } from 'geojson';
import { memo } from 'react';
import type { StyleLayer } from '../../../config/mapStyle';
import { MapLayer, MapSource, type MapSourceProps } from '../../../platform/map';

/** How a layer of the app's own looks; where it draws from is told by what stands around it. */
export type Look = Pick<StyleLayer, 'id' | 'type' | 'filter' | 'minzoom' | 'layout' | 'paint'>;

export interface MapShapesProps {
  id: string;
  data: FeatureCollection;
  /** From below. The map draws anew only what is another object than before. */
  looks: Look[];
  /** The style's layer directly under which all of them lie; without one they lie on top. */
  below?: string;
  onPress?: MapSourceProps['onPress'];
}

/** Shapes on the map, drawn by one or more layers. The map looks at each position, and few of them change any shape. */
export const MapShapes = memo(function MapShapes({ id, data, looks, below, onPress }: MapShapesProps) {
  return (
    <MapSource id={id} data={data} onPress={onPress}>
      {looks.map(look => (
        <Layer key={look.id} layer={look} below={below} />
      ))}
    </MapSource>
  );
});

/** Shapes change far more often than how they look. */
const Layer = memo(MapLayer);

/** The only font whose glyphs every map pack has. */
export const LABEL_FONT = ['noto-sans-bold'];
