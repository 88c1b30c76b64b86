export interface MapLogEntry {
  level: 'error' | 'warning' | 'info';
  tag: string;
  message: string;
}

let handle: ((entry: MapLogEntry) => boolean) | null = null;

/** Takes what every map of the app reports. Entries it doesn't call handled go to the console too. */
export function onMapLog(handler: (entry: MapLogEntry) => boolean): void {
  handle = handler;
}

const CONSOLE = { error: console.error, warning: console.warn, info: console.info };

export function logMap(level: MapLogEntry['level'], message: string): void {
  if (!handle?.({ level, tag: 'map', message })) CONSOLE[level](`map: ${message}`);
}
