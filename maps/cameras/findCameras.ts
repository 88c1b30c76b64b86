import { deg } from '../../src/nav/geo/angle';
import { bearingRad, haversineM } from '../../src/nav/geo/geodesy';
import { CameraFlag, type CameraRow } from '../../src/nav/speed/cameras/camerasFile';
import { maxspeedKph } from '../graph/roadTags';
import type { ExtraCamera } from '../osm/extra';
import { type Box, type Extract, inBox, type Member, type Position } from '../osm/extract';

/** An extra camera and one of the map data, this near to each other, are the same. */
const SAME_CAMERA_M = 50;

/** The speed cameras in the box: the extra ones and those of the map data. */
export function findCameras(extract: Extract, box: Box, extra: ExtraCamera[]): CameraRow[] {
  const mapped = [...camerasOfRelations(extract), ...cameraNodes(extract)];
  const rows = extra.map((camera): CameraRow => {
    const { lat, lon, bearing = -1, limitKph = 0, listed = true, madeUp = false } = camera;
    return [lat, lon, bearing, limitKph, (listed ? CameraFlag.listed : 0) | (madeUp ? CameraFlag.madeUp : 0)];
  });
  for (const camera of mapped) {
    const known = rows.find(row => distanceM(row, camera) < SAME_CAMERA_M);
    if (known) known[4] |= CameraFlag.osm;
    else rows.push(camera);
  }
  return rows.filter(([lat, lon]) => inBox([lon, lat], box));
}

/** The cameras of several regions. Neighbours share some: the first to know one has its say. */
export function joinCameras(regions: CameraRow[][]): CameraRow[] {
  const all: CameraRow[] = [];
  for (const cameras of regions) {
    all.push(...cameras.filter(camera => !all.some(known => distanceM(known, camera) < SAME_CAMERA_M)));
  }
  return all;
}

/**
 * A relation names the device and the road it watches, from one place to another: the only sure way to
 * know the direction, since the tag `direction` tells where a camera looks and not whom it catches.
 */
function camerasOfRelations({ nodes, ways, relations }: Extract): CameraRow[] {
  const placeOf = (member: Member | undefined): Position | null => {
    if (!member || member.index < 0 || member.kind === 'relation') return null;
    return member.kind === 'node' ? nodes.position(member.index) : (ways.line(member.index)[0] ?? null);
  };
  const cameras: CameraRow[] = [];
  for (let r = 0; r < relations.count; r++) {
    if (!['maxspeed', 'average_speed'].includes(relations.tag(r, 'enforcement') ?? '')) continue;
    const [from, to, device] = ['from', 'to', 'device'].map(role =>
      placeOf(relations.members[r].find(member => member.role === role)),
    );
    const at = device ?? to ?? from;
    if (!at) continue;
    const end = to ?? device;
    const isDirected = from && end && `${from}` !== `${end}`;
    const bearing = isDirected ? Math.round((deg(bearingRad(latLon(from), latLon(end))) + 360) % 360) : -1;
    cameras.push([at[1], at[0], bearing, maxspeedKph(relations.tag(r, 'maxspeed')), CameraFlag.osm]);
  }
  return cameras;
}

function cameraNodes({ nodes }: Extract): CameraRow[] {
  const cameras: CameraRow[] = [];
  for (let n = 0; n < nodes.count; n++) {
    if (nodes.tag(n, 'highway') !== 'speed_camera') continue;
    const [lon, lat] = nodes.position(n);
    cameras.push([lat, lon, -1, maxspeedKph(nodes.tag(n, 'maxspeed')), CameraFlag.osm]);
  }
  return cameras;
}

function latLon([lon, lat]: Position): { lat: number; lon: number } {
  return { lat, lon };
}

function distanceM([latA, lonA]: CameraRow, [latB, lonB]: CameraRow): number {
  return haversineM({ lat: latA, lon: lonA }, { lat: latB, lon: lonB });
}
