import { type MapLogEntry, onMapLog } from '../../platform/map';
import { reports } from '../../platform/reports';
import { offlineMaps } from '../../services/offline-map/offlineMaps';

/** Map views of phones say these in the course of normal work. */
const NOISE = [
  'resolved to `view` null',
  "Lookahead enabled, but the target location's timestamp is smaller",
  'WhileTracking method call is ignored because the camera mode is transitioning',
];

const CONSOLE = { error: 'error', warning: 'warn', info: 'info' } as const;

const reported = new Set<string>();

/**
 * Reports each kind of map error once. The numbers go: "no tile 14/9585/5525" tells where the car is, and the console
 * is among what reports carry.
 */
export function handleMapLog({ level, tag, message }: MapLogEntry): boolean {
  if (NOISE.some(noise => message.includes(noise))) return true;
  const text = `${tag}: ${message.replace(/\d+/g, '#')}`;
  console[CONSOLE[level]](text);
  if (level === 'error') offlineMaps.broken.lookAtTiles();
  if (level === 'error' && !reported.has(text)) {
    reported.add(text);
    reports.message(`MapLibre ${text}`, { level, tags: { feature: 'map' } });
  }
  return true;
}

onMapLog(handleMapLog);
