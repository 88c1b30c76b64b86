/*
 * Carries commands and text between the layers above and the native vehicleLink module, and turns
 * two signs of a broken link, a state event and a failed exchange, into one loss report. A
 * successful connect arms that report; the first loss or a disconnect disarms it. Listeners are
 * attached on the first connect and stay through losses and reconnects until disconnect.
 */
import { Emitter } from '../../platform/emitter';
import { vehicleLink } from '../../platform/modules/vehicleLink';
import type { ConnectResult, GattTriple, LinkTransport, TransportReply } from './linkTransport';
import { GATT_PROFILES } from './profiles';

const CONNECT_TIMEOUT_MS = 15_000;
const NO_LIMIT = 0;

/** The link to a real adapter, over the device's Bluetooth. */
export class NativeTransport implements LinkTransport {
  /** After the first success the adapter is known to be good and only has to come back into reach. */
  private connectedOnce = false;
  /**
   * True from a successful connect until the first loss or disconnect(); a loss is reported just
   * while it is true.
   */
  private up = false;
  private subscriptions: { remove(): void }[] = [];
  private readonly linkLost = new Emitter<[reason: string]>();
  private readonly unsolicited = new Emitter<[text: string, rxUs: number]>();

  constructor(
    private readonly deviceId: string,
    readonly kind: string,
    private readonly remembered?: { gatt?: GattTriple },
  ) {}

  async connect(options: { wait?: boolean } = {}): Promise<ConnectResult> {
    // Subscribing again on a reconnect would pass unsolicited text on twice. Events of a failing
    // attempt cause no report, as the link is not up yet.
    if (this.subscriptions.length === 0) {
      this.subscriptions = [
        vehicleLink.addListener('onLinkState', ({ state, reason }) => {
          if (state === 'disconnected') this.reportLoss(reason ?? state);
        }),
        vehicleLink.addListener('onUnsolicited', ({ text, rxUs }) => this.unsolicited.emit(text, rxUs)),
      ];
    }
    const gatt = this.remembered?.gatt;
    const result = await vehicleLink.connect({
      id: this.deviceId,
      transport: this.kind,
      profiles: [...GATT_PROFILES],
      preferred: gatt && [gatt.service, gatt.notify, gatt.write],
      timeoutMs: this.connectedOnce || options.wait ? NO_LIMIT : CONNECT_TIMEOUT_MS,
    });
    // Reached when the native connect resolved, so a failed attempt keeps the 15-second limit for
    // the next. disconnect() does not reset it.
    this.connectedOnce = true;
    this.up = true;
    return result;
  }

  async disconnect(): Promise<void> {
    // First, so that the drop it causes is not taken for a loss.
    this.up = false;
    // splice(0) also empties the list, which makes the next connect subscribe again.
    for (const subscription of this.subscriptions.splice(0)) subscription.remove();
    await vehicleLink.disconnect();
  }

  async exchange(command: string, timeoutMs: number): Promise<TransportReply> {
    try {
      return await vehicleLink.transact(command, timeoutMs);
    } catch (error) {
      const { code, message } = error as { code?: string; message?: string };
      // Other errors leave the link marked as up. The error is thrown on in either case, so the
      // caller learns of it besides the loss listeners.
      if (code === 'link-lost' || code === 'not-connected') this.reportLoss(message || code);
      throw error;
    }
  }

  writeRaw(text: string): Promise<void> {
    return vehicleLink.writeRaw(text);
  }

  onUnsolicited(listener: (text: string, rxUs: number) => void): () => void {
    return this.unsolicited.on(listener);
  }

  onLinkLost(listener: (reason: string) => void): () => void {
    return this.linkLost.on(listener);
  }

  private reportLoss(reason: string): void {
    // A failed exchange and the state event can both tell of one drop; whichever comes second ends
    // here.
    if (!this.up) return;
    this.up = false;
    this.linkLost.emit(reason);
  }
}
