/*
 * Drives the map control with a fake map whose answers are held back until the test releases them.
 * That makes the time between question and answer visible, in which further gestures pile up or
 * the map disappears. The fake moves at once when told to, so a later gesture starts from where
 * the earlier one ended.
 */
import { expect, it } from 'vitest';
import type { CameraMove, MapCameraHandle, MapViewHandle } from '../../../platform/map';
import { createMapControl } from './mapControl';

/** A flat map on which a point is a ten-thousandth of a degree; it answers when `answer` is called. */
function createMap() {
  const moves: [how: string, eastPt: number, zoom: number, durationMs?: number][] = [];
  let at = { lon: 0, zoom: 10 };
  let answers: (() => void)[] = [];
  // The value is read when the answer is released, not when it was asked for.
  const later = <T>(value: () => T) => new Promise<T>(resolve => answers.push(() => resolve(value())));
  const move = (how: string) => (to: CameraMove) => {
    moves.push([how, Math.round(to.center!.lon * 1e4), to.zoom!, to.durationMs]);
    at = { lon: to.center!.lon, zoom: to.zoom! };
  };
  const view = {
    center: () => later(() => ({ lat: 0, lon: at.lon })),
    zoom: () => later(() => at.zoom),
    // 200 is the middle of the 400 point wide view, so that point gives the centre itself.
    toMap: (x: number) => later(() => ({ lat: 0, lon: at.lon + (x - 200) / 1e4 })),
  } as unknown as MapViewHandle;
  const handles = {
    view: { current: view as MapViewHandle | null },
    camera: { current: { ease: move('ease'), jump: move('jump') } as unknown as MapCameraHandle },
    size: { current: { width: 400, height: 800 } },
    onGesture() {},
  };
  return {
    control: createMapControl(handles),
    moves,
    handles,
    async answer() {
      // `splice(0)` empties the queue first, so questions asked meanwhile wait for the next call;
      // the timeout then lets the control's promises run on.
      for (const tell of answers.splice(0)) tell();
      await new Promise(resolve => setTimeout(resolve));
    },
    forget: () => {
      answers = [];
    },
  };
}

it('joins the gestures that come while the map is asked', async () => {
  const { control, moves, answer } = createMap();
  // The first pan is taken up at once; the other two wait and become one move of 20, from 10 to
  // 30.
  for (let i = 0; i < 3; i++) control.pan(10, 0);
  await answer();
  await answer();
  expect(moves).toEqual([
    ['jump', 10, 10, undefined],
    ['jump', 30, 10, undefined],
  ]);
});

it('flings along with the finger, and zooms about the place under it', async () => {
  const { control, moves, answer } = createMap();
  control.fling(1000, 0);
  await answer();
  // The finger is 100 points right of the middle, over -200; factor 2 halves the distance from
  // there to the centre, -300, which gives -250.
  control.zoom(2, [300, 400], true);
  await answer();
  expect(moves).toEqual([
    ['ease', -300, 10, 600],
    ['ease', -250, 11, 300],
  ]);
});

it('drops what a map that went away was to do', async () => {
  const { control, moves, handles, answer } = createMap();
  const { view } = handles;
  const map = view.current;
  control.pan(10, 0);
  control.pan(10, 0);
  // The first pan was already asked for and still arrives at 10. The second finds no map and is
  // dropped, so the later 5 lead to 15, not 25.
  view.current = null;
  await answer();
  view.current = map;
  control.pan(5, 0);
  await answer();
  expect(moves.map(([, eastPt]) => eastPt)).toEqual([10, 15]);
});
