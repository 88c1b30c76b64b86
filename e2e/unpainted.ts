// For `page.addInitScript`. Without a graphics card, painting takes far more of the processor than the app itself.

/** The map does all its work but the graphics card's, and the browser blurs nothing. */
export function paintNothing(): void {
  const { prototype } = WebGL2RenderingContext;
  for (const name of ['drawElements', 'drawArrays', 'clear'] as const) prototype[name] = () => {};
  addEventListener('DOMContentLoaded', () => {
    const style = document.createElement('style');
    style.textContent = '.maplibregl-canvas { opacity: 0 } * { backdrop-filter: none !important }';
    document.head.append(style);
  });
}

/** Fifteen frames a second, as on a phone that has a lot to do. */
export function drawSeldom(): void {
  const PAUSE_MS = 50;
  const { requestAnimationFrame: request, cancelAnimationFrame: cancel } = globalThis;
  const requested = new Map<number, number>();
  globalThis.requestAnimationFrame = draw => {
    const id = Number(
      setTimeout(() => {
        const drawNow = (ms: number) => {
          requested.delete(id);
          draw(ms);
        };
        requested.set(id, request(drawNow));
      }, PAUSE_MS),
    );
    return id;
  };
  globalThis.cancelAnimationFrame = id => {
    clearTimeout(id ?? undefined);
    cancel(requested.get(Number(id)) ?? 0);
    requested.delete(Number(id));
  };
}
