import type { Map as MapLibreMap } from 'maplibre-gl';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { drawn, rest } from './browser';
import { fingerOn } from './finger';
import { testPage } from './testPage';

const app = testPage('mapView', { paints: true });
let page: Page;

beforeEach(async () => {
  page = await app.open();
  await told('loaded');
});
afterEach(() => {
  expect(app.browser.errors).toEqual([]);
});

/** Waits until the view has told something, and gives all it told since the last call. */
async function told(name: string): Promise<[name: string, detail: unknown][]> {
  await page.waitForFunction(name => globalThis.stage?.events.some(([told]) => told === name), name);
  return page.evaluate(() => stage.events.splice(0));
}

/** Red, green, blue and alpha, as the eye sees them. */
async function colorAt(x: number, y: number): Promise<number[]> {
  const png = await page.screenshot({ clip: { x, y, width: 1, height: 1 } });
  return page.evaluate(
    async png => {
      const image = await createImageBitmap(new Blob([new Uint8Array(png)]));
      const drawing = new OffscreenCanvas(1, 1).getContext('2d')!;
      drawing.drawImage(image, 0, 0);
      return [...drawing.getImageData(0, 0, 1, 1).data];
    },
    [...png],
  );
}

const layers = () =>
  page.evaluate(() => {
    const { map } = document.querySelector('.maplibregl-map') as unknown as {
      map: { getLayersOrder(): string[] };
    };
    return map.getLayersOrder().join(' ');
  });

const featuresInMiddle = (layers: string[]) =>
  page.evaluate(async layers => {
    const features = await stage.map.renderedFeatures([640, 360], layers);
    return features.map(({ properties }) => properties?.index);
  }, layers);

it('keeps declared layers in their order, through late ones and new styles', async () => {
  expect(await layers()).toBe('land lower upper names');
  await page.evaluate(() => stage.show({ late: true }));
  await expect.poll(layers).toBe('land lower late upper names');

  await page.evaluate(() => stage.show({ style: stage.styleOf('black') }));
  await told('loaded');
  expect(await layers()).toBe('land lower late upper names');
  await expect.poll(() => featuresInMiddle(['upper', 'late', 'unknown'])).toEqual([7, 7]);
});

it('sends the images of a style to the graphics once, also when another sprite comes later', async () => {
  await app.browser.context.route(/\/dots-\w+(@2x)?\.(json|png)$/, route =>
    route.request().url().endsWith('.json')
      ? route.fulfill({ json: { dot: { width: 1, height: 1, x: 0, y: 0, pixelRatio: 1 } } })
      : route.fulfill({ path: 'public/icons/icon-192.png' }),
  );
  for (const sprites of [['default'], ['default', 'late']]) {
    await page.evaluate(sprites => stage.show({ style: stage.dotted(sprites) }), sprites);
    await expect.poll(() => featuresInMiddle(['dots'])).toEqual([7]);
    await rest(page, 300);
  }
  const uploads = await page.evaluate(async () => {
    let count = 0;
    const { texSubImage2D } = WebGL2RenderingContext.prototype;
    WebGL2RenderingContext.prototype.texSubImage2D = function (...values: unknown[]) {
      count++;
      texSubImage2D.apply(this, values as Parameters<typeof texSubImage2D>);
    };
    for (let i = 0; i < 10; i++) {
      stage.camera.jump({ center: { lat: i / 1e5, lon: 0 } });
      await new Promise(requestAnimationFrame);
    }
    return count;
  });
  expect(uploads).toBe(0);
});

it('offers a press to the features under it before the map, and tells long ones apart', async () => {
  await expect.poll(() => featuresInMiddle(['upper'])).toEqual([7]);
  await page.mouse.click(640, 360);
  expect(await told('square')).toEqual([['square', { index: 7 }]]);
  // Who taps twice wants to see more of it.
  await page.mouse.dblclick(640, 360);
  await rest(page, 400);
  expect(await page.evaluate(() => stage.events)).toEqual([]);

  await page.evaluate(() => stage.camera.jump({ center: { lat: 1, lon: 1 } }));
  await page.mouse.click(640, 360);
  const [[name, press]] = await told('press');
  expect([name, press]).toEqual([
    'press',
    { lat: expect.closeTo(1, 5), lon: expect.closeTo(1, 5), x: 640, y: 360 },
  ]);

  await page.mouse.move(700, 300);
  await page.mouse.down();
  const long = await told('longPress');
  await page.mouse.up();
  await rest(page, 100);
  expect([...long, ...(await page.evaluate(() => stage.events))].map(([name]) => name)).toEqual([
    'longPress',
  ]);
});

it('follows the puck at its place in the view until the user moves the map', async () => {
  await page.evaluate(async () => {
    await stage.map.setUserLocationSource('app', { x: 0.5, y: 0.75 }, stage.puck);
    stage.map.feedUserLocation(2, 3, 90, 10, 5, 100, 0, Number.NaN);
    stage.show({ camera: { tracking: 'course', zoom: 16, pitch: 40, durationMs: 50 } });
  });
  const atAnchor = () => page.evaluate(() => stage.map.toMap(640, 540));
  await expect.poll(atAnchor).toEqual({ lat: expect.closeTo(2, 6), lon: expect.closeTo(3, 6) });

  const finger = await fingerOn(page);
  await finger.tapAt({ x: 200, y: 200 });
  await page.evaluate(() => stage.map.feedUserLocation(2.0001, 3, 90, 10, 5, 100, 0, Number.NaN));
  await expect.poll(atAnchor).toEqual({ lat: expect.closeTo(2.0001, 6), lon: expect.closeTo(3, 6) });

  await finger.drag({ x: 300, y: 300 }, { x: 500, y: 300 });
  await finger.lift();
  const names = (await told('trackingEnded')).map(([name]) => name);
  expect(names).toEqual(['press', 'trackingEnded']);
  const moved = await atAnchor();
  await page.evaluate(() => stage.map.feedUserLocation(5, 5, 90, 10, 5, 100, 0, Number.NaN));
  await rest(page, 200);
  expect((await atAnchor()).lat).toBeCloseTo(moved.lat, 2);
});

it('shows the ground where it is also between two pictures of a moving camera', async () => {
  const { seen, exact } = await page.evaluate(async () => {
    const { map } = document.querySelector('.maplibregl-map') as unknown as { map: MapLibreMap };
    const [from, to] = [2, 2.0002];
    const feed = (lat: number, leadMs: number) =>
      stage.map.feedUserLocation(lat, 3, 0, 10, 5, leadMs, 0, Number.NaN);
    const inFrame = () => new Promise<number>(requestAnimationFrame);
    await stage.map.setUserLocationSource('app', { x: 0.5, y: 0.75 }, stage.puck);
    feed(from, 0);
    stage.show({ camera: { tracking: 'plain', zoom: 17, pitch: 50, bearing: 20, durationMs: 50 } });
    while (map.getPitch() < 50 || map.getBearing() < 19.9) await inFrame();

    const startMs = performance.now();
    const lastMs = startMs + 2000;
    feed(to, lastMs - startMs);
    const corner = map.unproject([100, 300]);
    const seen = [];
    while (performance.now() < lastMs) {
      await inFrame();
      // The camera's own step of this frame comes first.
      await new Promise(done => setTimeout(done));
      const ms = Number(document.timeline.currentTime);
      const canvas = map.getCanvas();
      // On a busy machine the next picture may be later than the way is foretold.
      if (ms > lastMs || canvas.getAnimations().some(({ playState }) => playState === 'finished')) continue;
      const { transform } = getComputedStyle(canvas);
      const { x, y, w } = new DOMMatrix(transform).transformPoint(map.project(corner));
      seen.push({ lat: from + ((to - from) * (ms - startMs)) / (lastMs - startMs), x: x / w, y: y / w });
    }
    stage.show({ camera: {} });
    await inFrame();
    const exact = seen.map(({ lat }) => {
      map.jumpTo({ center: [3, lat] });
      return map.project(corner);
    });
    return { seen, exact };
  });
  expect(exact.at(-1)!.y - exact[0].y).toBeGreaterThan(5);
  for (const [i, { x, y }] of seen.entries()) {
    expect(Math.hypot(x - exact[i].x, y - exact[i].y)).toBeLessThan(1.5);
  }
});

it.each([14, 16.5])('draws the uncertainty in metres on the ground at zoom %d', async zoom => {
  const { circle, ground } = await page.evaluate(async zoom => {
    await stage.map.setUserLocationSource('app', { x: 0.5, y: 0.5 }, stage.puck);
    stage.camera.jump({ center: { lat: 46, lon: 30 }, zoom, pitch: 50, bearing: 30 });
    const [lat, lon, radiusM] = [46.0005, 30.001, 150];
    stage.map.feedUserLocation(lat, lon, 90, 0, radiusM, 0, 1, Number.NaN);
    await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));
    const { map } = document.querySelector('.maplibregl-map') as unknown as {
      map: { project(at: [lon: number, lat: number]): { x: number; y: number } };
    };
    // The square around the circle, as the picture lies: to the right is 120°, up is 30°.
    const turn = (30 * Math.PI) / 180;
    const corners = [-1, 1].flatMap(right => [-1, 1].map(up => ({ right, up })));
    const around = corners.map(({ right, up }) => {
      const east = radiusM * (right * Math.cos(turn) + up * Math.sin(turn));
      const north = radiusM * (up * Math.cos(turn) - right * Math.sin(turn));
      const lonM = 111_319.5 * Math.cos((lat * Math.PI) / 180);
      return map.project([lon + east / lonM, lat + north / 111_319.5]);
    });
    const [xs, ys] = [around.map(({ x }) => x), around.map(({ y }) => y)];
    const drawn = document.querySelector('circle[fill-opacity="0.16"]')!.getBoundingClientRect();
    return {
      circle: [drawn.left, drawn.top, drawn.right, drawn.bottom],
      ground: [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)],
    };
  }, zoom);
  for (const [i, edge] of circle.entries()) expect(Math.abs(edge - ground[i])).toBeLessThan(3);
});

it('draws everything again when the browser takes the graphics away and gives them back', async () => {
  await page.evaluate(() => {
    const canvas = document.querySelector('canvas')!;
    const loss = canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!;
    loss.loseContext();
    canvas.addEventListener('webglcontextlost', () => {
      stage.show({ late: true, camera: { tracking: 'plain' } });
      stage.map.feedUserLocation(0, 0, 90, 10, 5, 100, 0, Number.NaN);
      setTimeout(() => loss.restoreContext(), 100);
    });
  });
  await page.mouse.click(640, 360);
  await told('loaded');
  await expect.poll(layers).toBe('land lower late upper names');
  await expect.poll(() => featuresInMiddle(['upper', 'late'])).toEqual([7, 7]);
});

it('says what to do only for as long as the browser gives no graphics at all', async () => {
  await page.evaluate(() => {
    const canvas = document.querySelector('canvas')!;
    const loss = canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!;
    const own = canvas.getContext.bind(canvas);
    HTMLCanvasElement.prototype.getContext = () => null;
    canvas.getContext = own;
    loss.loseContext();
    Object.assign(globalThis, { giveBack: () => loss.restoreContext() });
  });
  const problem = page.getByRole('alert').getByText(/graphics acceleration/);
  await problem.waitFor();
  await page.evaluate('giveBack()');
  await problem.waitFor({ state: 'detached' });
  await expect.poll(() => featuresInMiddle(['upper'])).toEqual([7]);
});

it('stays dark at night while the browser has taken the graphics away', async () => {
  await page.evaluate(() => stage.show({ style: stage.styleOf('black') }));
  await told('loaded');
  await page.evaluate(async () => {
    const canvas = document.querySelector('canvas')!;
    canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!.loseContext();
    await new Promise(done => canvas.addEventListener('webglcontextlost', done, { once: true }));
    // A map that moves along with the car is painted by the browser anew.
    await canvas.animate({ transform: ['none', 'translateX(1px)'] }, 100).finished;
  });
  await drawn(page);
  expect(await colorAt(640, 600)).toEqual([0, 0, 0, 255]);
});

it('keeps its size and its place behind another screen', async () => {
  const before = await page.evaluate(() => stage.map.toMap(0, 0));
  await page.evaluate(() => stage.show({ covered: true }));
  await page.waitForFunction(() => document.querySelector('canvas')!.offsetParent === null);
  await drawn(page);
  await page.evaluate(() => stage.show({ covered: false }));
  const widths = (await told('layout')).map(([, width]) => width);
  expect(new Set(widths)).toEqual(new Set([1280]));
  expect(await page.evaluate(() => stage.map.toMap(0, 0))).toEqual(before);
});

it('shows where the car has come to behind another screen, though it stands by now', async () => {
  const middle = () => page.evaluate(() => stage.map.toMap(640, 360));
  const feed = (lat: number) =>
    page.evaluate(lat => stage.map.feedUserLocation(lat, 3, 90, 0, 5, 0, 0, Number.NaN), lat);
  await page.evaluate(() => stage.map.setUserLocationSource('app', { x: 0.5, y: 0.5 }, stage.puck));
  await feed(2);
  await page.evaluate(() => stage.show({ camera: { tracking: 'plain', zoom: 16, durationMs: 50 } }));
  await expect.poll(middle).toEqual({ lat: expect.closeTo(2, 6), lon: expect.closeTo(3, 6) });
  await page.evaluate(() => stage.show({ covered: true }));
  await drawn(page);
  await feed(2.01);
  await drawn(page);
  await page.evaluate(() => stage.show({ covered: false }));
  await expect.poll(middle).toEqual({ lat: expect.closeTo(2.01, 6), lon: expect.closeTo(3, 6) });
});
