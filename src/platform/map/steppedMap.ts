import { Map as MapLibreMap } from 'maplibre-gl';

/**
 * A map that can leave it to the camera's steps when it draws. By itself it draws in every frame of the screen for as long
 * as labels come and go, and on the road they always do.
 */
export class SteppedMap extends MapLibreMap {
  /** Behind another screen, where nothing of it is to be seen. */
  isCovered = false;
  private waitsForStep = false;

  override triggerRepaint(): void {
    if (!this.waitsForStep) super.triggerRepaint();
  }

  /** Draws the map at once with this change, and then not before the next step or `endSteps`. */
  step(change: () => void): void {
    this.waitsForStep = true;
    change();
    this.redraw();
  }

  endSteps(): void {
    if (!this.waitsForStep) return;
    this.waitsForStep = false;
    this.triggerRepaint();
  }
}
