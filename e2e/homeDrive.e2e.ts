import { expect, it } from 'vitest';
import { TAGLINE } from '../src/theme/tagline';
import type { LinkMemory } from '../src/vehicle/link/memory';
import { connectCar } from './emulatedCar';
import { HomeScreen } from './homeScreen';

const DESTINATION = { lat: 46.444, lon: 30.765, name: 'Дача Ковалевського' };
/** A place in a side street that the car passes by. */
const CAFE = { lat: 46.4474, lon: 30.759, name: 'Кафе «Пиріг»', category: 'cafe' } as const;

const home = new HomeScreen('homeDrive');

it('goes along on a drive through jamming, and asks after the car when it is back', async () => {
  const { page, browser } = home;
  const drive = (speedKph: number) =>
    page.evaluate(speedKph => {
      car.speedKph = speedKph;
    }, speedKph);

  await browser.context.grantPermissions(['geolocation']);
  await home.see({});
  for (const invite of ['tourInviteTitle', 'lessonsInviteTitle'] as const) {
    await home.text(invite).waitFor();
    await home.press('notNow');
    // Until it has left, the card takes what is meant for the next one or for the map.
    await home.text(invite).waitFor({ state: 'hidden' });
  }
  await page.evaluate(destination => {
    const { routes, setDevSettings } = __getRuntime!();
    setDevSettings({ showEmulators: true, outageButton: true });
    routes.start(destination);
  }, DESTINATION);
  await page.waitForFunction(() => __getRuntime!().routes.getSnapshot()?.plan);
  await page.evaluate(() => phone.drive(__getRuntime!().routes.getSnapshot()!.plan!.coordinates));
  const addStop = async () => {
    await home.hold(200, 500);
    await home.press('addAsStop');
    await home.text('tripUndoStop').waitFor();
  };
  await addStop();
  await home.press('undo');
  await page.waitForFunction(() => __getRuntime!().routes.getSnapshot()?.stops.length === 0);
  await addStop();
  await home.shoot('undo', 'tripUndoStop');
  // The offer may end while its pictures are taken.
  await page.evaluate(() => {
    const { routes } = __getRuntime!();
    for (const { key } of routes.getSnapshot()!.stops) routes.removeStop(key);
  });

  await connectCar(page);
  await page.waitForFunction(() => __getRuntime!().link.getSnapshot().engine === 'engine-running');
  await drive(45);
  await home.text('cameraIn').waitFor();
  // However long the pictures take, the camera and the café stay ahead.
  await drive(15);
  await home.shoot('camera', 'cameraIn');
  await page.evaluate(cafe => __getRuntime!().routes.addStop(cafe), CAFE);
  await drive(80);
  await home.shoot('tooFast', 'cameraSlowDown');
  await home.shoot('passedStop', 'stopBehind');
  await drive(0);
  await page.waitForFunction(() => __getRuntime!().link.getSnapshot().lastSpeed?.speedMps === 0);
  await page.evaluate(() => __getRuntime!().routes.addStop({ ...phone.view!.at, name: 'АЗС «ОККО»' }));
  await home.shoot('atStop', 'stopGoOn');
  await home.see({ spoofedM: 4000 });
  await home.text('sUntrusted').click();
  await home.shoot('untrusted', 'showGhost');
  await home.press('showGhost');
  await home.shoot('ghost', 'backToMe');
  await home.press('cutGps');
  await home.shoot('outage', 'simOutage');

  await page.evaluate(() => {
    car.ignition = false;
  });
  await page.waitForFunction(() => __getRuntime!().link.getSnapshot().engine === 'ignition-off');
  const parkedAt = await page.evaluate(() => phone.view!.at);
  await page.reload();
  // The launch screen is there as soon as the map below it, and goes by itself.
  await page.locator('.maplibregl-map').waitFor();
  await page.getByText(TAGLINE).waitFor({ state: 'hidden' });
  await page.evaluate(() => {
    // The adapter was in another car meanwhile.
    const { memory } = __getRuntime!().link as unknown as { memory: LinkMemory };
    memory.patchAdapter('emulator:genuine', { protocolNumber: 3 });
  });
  await connectCar(page);
  await home.shoot('protocol', 'obdFindingProtocol', ['light']);
  await page.waitForFunction(() => __getRuntime!().position.getSnapshot()?.source === 'dr');
  await home.see({ at: { ...parkedAt, lat: parkedAt.lat + 0.004 }, fromWifi: true, accuracyM: 20 });
  await home.shoot('poseQuestion', 'poseQuestion');
  expect(browser.errors).toEqual([]);
});
