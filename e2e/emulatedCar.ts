import type { Page } from 'playwright-core';

declare global {
  /** The car behind the emulated adapter: it speeds up and brakes until it goes as fast as this. */
  var car: { speedKph: number; ignition: boolean };
}

interface Emulator {
  makeRoadDrive(): null;
  step(): void;
  setVehicle(vehicle: { ignition: boolean; rpm: number; speedKph: number }): void;
}

interface Connecting {
  deps: { createTransport(...adapter: unknown[]): Emulator };
}

/** Connects the app to an emulated adapter. Its car doesn't take to the route, where it would withhold the satellites. */
export function connectCar(page: Page): Promise<void> {
  return page.evaluate(() => {
    /** The speed changes by no more in a fifth of a second. */
    const MOST_KPH = 4;
    globalThis.car = { speedKph: 0, ignition: true };
    const { link } = __getRuntime!();
    const { deps } = (link as unknown as { connecting: Connecting }).connecting;
    const { createTransport } = deps;
    deps.createTransport = (...adapter) => {
      const emulator = createTransport(...adapter);
      let speedKph = 0;
      return Object.assign(emulator, {
        makeRoadDrive: () => null,
        step() {
          const { ignition } = car;
          speedKph += Math.max(-MOST_KPH, Math.min(MOST_KPH, car.speedKph - speedKph));
          emulator.setVehicle({ ignition, rpm: ignition ? 800 + 25 * speedKph : 0, speedKph });
        },
      });
    };
    link.startDiscovery();
    void link.connect('emulator:genuine');
  });
}
