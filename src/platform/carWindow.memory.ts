import type { CarWindow, CarWindowOptions } from './carWindow';
import { Emitter } from './emitter';
import type { Insets, WindowSize } from './windowSpace';

export type { CarWindow, CarWindowOptions };

const NO_INSETS: Insets = { top: 0, right: 0, bottom: 0, left: 0 };

function open({ title, width, height }: CarWindowOptions): CarWindow {
  const closed = new Emitter();
  const changed = new Emitter();
  let space = { size: { width, height, fontScale: 1 } as WindowSize, insets: NO_INSETS };
  const close = () => {
    if (fake.opened !== shown) return;
    fake.opened = null;
    closed.emit();
  };
  const shown = {
    title,
    host: {},
    getSize: () => space.size,
    getInsets: () => space.insets,
    onChange: changed.on,
    onClosed: closed.on,
    close,
    resize(size: Partial<WindowSize>, insets = space.insets) {
      space = { size: { ...space.size, ...size }, insets };
      changed.emit();
    },
  };
  fake.opened = shown;
  return shown;
}

export let openCarWindow: ((options: CarWindowOptions) => CarWindow) | null = open;

export const fake = {
  /** The window that is open: a test resizes it, and closes it as the user would. */
  opened: null as
    | (CarWindow & { title: string; resize(size: Partial<WindowSize>, insets?: Insets): void })
    | null,
  /** False: as on a phone, which has no room for it. */
  offer(offered: boolean): void {
    openCarWindow = offered ? open : null;
  },
  reset(): void {
    fake.opened = null;
    openCarWindow = open;
  },
};
