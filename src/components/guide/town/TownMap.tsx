/*
 * Shows the lesson town on the shared mini map, passing on the caller's marks and children.
 */
import { RoadClass } from '../../../nav/mapmatch/graph/graphFormat';
import { MiniMap, type MiniMapProps } from '../map/LessonMap';
import { BLOCKS, H, PARKS, roads, W } from './lessonTown';

/**
 * Built once on loading, so renderings share the same paths.
 */
const TOWN = {
  width: W,
  height: H,
  parks: PARKS,
  blocks: BLOCKS,
  minor: roads(RoadClass.residential),
  major: roads(RoadClass.primary),
};

export function TownMap(props: Pick<MiniMapProps, 'marks' | 'onScale' | 'children'>) {
  return <MiniMap {...TOWN} {...props} />;
}
