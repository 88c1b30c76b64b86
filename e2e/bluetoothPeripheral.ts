import type { CDPSession, Page } from 'playwright-core';
import type { Elm327Emulator } from '../src/devtools/emulator/adapter';

const ADDRESS = '09:09:09:09:09:09';
const uuid = (short: string) => `0000${short}-0000-1000-8000-00805f9b34fb`;

/** Choosing at once crashes Chromium 156: its chooser reports the device before it can take the choice. */
const CHOOSE_AFTER_MS = 300;
const PACKET_BYTES = 20;
/** What a link that has fallen behind carries at a time, or the adapter would never be heard out. */
const MOST_BYTES = 400;

/** Lets the browser find the emulated adapter as a Bluetooth device, and answers for it. */
export async function plugIn(page: Page, adapter: Elm327Emulator): Promise<{ drop(): Promise<void> }> {
  const browser = page.context().browser();
  if (!browser) throw new Error('the page has no browser');
  // The domain is newer than the types.
  const bluetooth = (await browser.newBrowserCDPSession()) as unknown as AnySession;
  const send = (method: string, params: object) => bluetooth.send(`BluetoothEmulation.${method}`, params);
  await send('enable', { state: 'powered-on', leSupported: true });
  await send('simulatePreconnectedPeripheral', {
    address: ADDRESS,
    name: 'OBDII',
    manufacturerData: [],
    knownServiceUuids: [uuid('fff0')],
  });
  await answerChooser((await page.context().newCDPSession(page)) as unknown as AnySession);

  /** A lost connection takes the services along. */
  async function buildServices() {
    const { serviceId } = await send('addService', { address: ADDRESS, serviceUuid: uuid('fff0') });
    const add = (short: string, properties: object) =>
      send('addCharacteristic', { serviceId, characteristicUuid: uuid(short), properties });
    const { characteristicId } = await add('fff1', { notify: true, read: true });
    await send('addDescriptor', { characteristicId, descriptorUuid: uuid('2902') });
    await add('fff2', { write: true, writeWithoutResponse: true });
  }
  bluetooth.on('BluetoothEmulation.gattOperationReceived', async ({ type }) => {
    if (type === 'discovery') await buildServices();
    if (type === 'connection') await adapter.connect();
    await send('simulateGATTOperationResponse', { address: ADDRESS, type, code: 0 });
  });

  /** What the adapter has said and the page has yet to hear. */
  let unheard = '';
  let packet = '';
  let mute = false;
  let saying: Promise<void> | null = null;
  /** One packet after another: the browser refuses an operation while another is under way. */
  async function sayAll() {
    while (unheard && !mute) {
      const bytes = unheard.length > MOST_BYTES ? MOST_BYTES : PACKET_BYTES;
      packet = unheard.slice(0, bytes);
      unheard = unheard.slice(bytes);
      // Nobody is connected: the adapter talks to the air.
      await page.evaluate(() => vehicle.notify()).catch(() => {});
    }
    unheard = '';
    saying = null;
  }
  function say(text: string) {
    // Without anything to say `sayAll` would end before it is noted as `saying`, and nothing be said again.
    if (mute || !text) return;
    unheard += text;
    saying ??= sayAll();
  }
  adapter.onUnsolicited(say);

  let typed = '';
  async function hear(text: string) {
    typed += text;
    if (!typed.endsWith('\r')) return;
    const command = typed.slice(0, -1);
    typed = '';
    if (command === 'STM') await adapter.writeRaw(command);
    else say((await adapter.exchange(command, 60_000)).raw);
  }
  bluetooth.on('BluetoothEmulation.characteristicOperationReceived', async event => {
    const { characteristicId, type } = event;
    const data = type === 'read' ? btoa(packet) : undefined;
    try {
      await send('simulateCharacteristicOperationResponse', { characteristicId, type, code: 0, data });
      if (type === 'write') await hear(atob(event.data ?? ''));
    } catch {
      // The operation went with the link, or the browser was closed.
    }
  });

  return {
    async drop() {
      // Chromium tells the page nothing of a loss in the middle of an operation.
      mute = true;
      await saying;
      await send('simulateGATTDisconnection', { address: ADDRESS });
      mute = false;
    },
  };
}

type AnySession = Pick<CDPSession, 'detach'> & {
  send(method: string, params?: object): Promise<Record<string, string>>;
  on(event: string, listener: (event: Record<string, string>) => void): void;
};

async function answerChooser(session: AnySession): Promise<void> {
  const chosen = new Set<string>();
  session.on('DeviceAccess.deviceRequestPrompted', ({ id, devices }) => {
    const [device] = devices as unknown as { id: string }[];
    if (!device || chosen.has(id)) return;
    chosen.add(id);
    setTimeout(() => session.send('DeviceAccess.selectPrompt', { id, deviceId: device.id }), CHOOSE_AFTER_MS);
  });
  await session.send('DeviceAccess.enable');
}
