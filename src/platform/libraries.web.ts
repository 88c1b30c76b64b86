/**
 * Loads the largest libraries while the files are opened: they need no files, unlike the app's own modules. The
 * map's worker, too, is ready then before there is a map. Not later: the browser keeps the compiled code only of what
 * has run in the page's first turn.
 */
export function loadLibraries(): void {
  require('expo-router');
  require('maplibre-gl').prewarm();
}
