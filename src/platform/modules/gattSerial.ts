/// <reference types="web-bluetooth" />

import { nowUs } from '../clock';
import type { Unsubscribe } from '../emitter';
import { reasonOf } from '../errors';
import { type GattDump, normalizeUuid, selectUartCandidates, type UartCandidate } from './gattUart';
import { type LineAnswer, PromptedLine } from './promptedLine';
import { type ConnectRequest, LinkFailure } from './vehicleLinkTypes';

/** The smallest packet every adapter takes; longer commands go out in pieces. */
const PACKET_BYTES = 20;

/** The place where the device's UART was found before. */
const PREFERRED = 'preferred';
/** Some adapters lose the first command after a connect. */
const QUESTIONS = 2;
const QUESTION_MS = 1000;

/** Text to and from a connected BLE adapter, over two characteristics of a UART service. */
export class GattSerial {
  private readonly line: PromptedLine;
  /** Chrome refuses a write while another is under way. */
  private writing: Promise<void> = Promise.resolve();

  private constructor(
    private readonly notify: BluetoothRemoteGATTCharacteristic,
    private readonly write: BluetoothRemoteGATTCharacteristic,
    readonly candidate: UartCandidate,
    readonly dump: GattDump,
    onText: (text: string, rxUs: number) => void,
  ) {
    this.line = new PromptedLine({ nowUs, after, write: text => this.send(text), onText });
  }

  /**
   * Finds the device's UART and listens to it. Where there are several, the first that answers is taken; one that was
   * used before need not prove itself.
   */
  static async open(
    server: BluetoothRemoteGATTServer,
    { profiles, preferred }: Pick<ConnectRequest, 'profiles' | 'preferred'>,
    onText: (text: string, rxUs: number) => void,
  ): Promise<GattSerial> {
    const { dump, find } = await readServices(server);
    const candidates = selectUartCandidates(dump, profiles);
    if (preferred) {
      const [service, notify, write] = preferred.map(normalizeUuid);
      candidates.unshift({ profileId: PREFERRED, service, notify, write });
    }
    const silent: GattSerial[] = [];
    for (const candidate of candidates) {
      const notify = find(candidate.service, candidate.notify);
      const write = find(candidate.service, candidate.write);
      if (!notify || !write) continue;
      const serial = new GattSerial(notify, write, candidate, dump, onText);
      try {
        await serial.listen();
        const isTrusted = candidates.length === 1 || candidate.profileId === PREFERRED;
        if (isTrusted || (await serial.answers())) return serial;
        await serial.stopListening();
        silent.push(serial);
      } catch (error) {
        // A look-alike that does not notify after all; the next may be the real one.
        if (!server.connected) throw error;
      }
    }
    const [likeliest] = silent;
    if (!likeliest) throw new LinkFailure('no-uart-service', JSON.stringify(dump));
    await likeliest.listen();
    return likeliest;
  }

  transact(command: string, timeoutMs: number): Promise<LineAnswer> {
    return this.line.transact(command, timeoutMs);
  }

  send(text: string): Promise<void> {
    const sent = this.writing.then(() => this.writePackets(text));
    this.writing = sent.catch(() => {});
    return sent;
  }

  /** The link is gone; an exchange under way fails. */
  drop(reason: string): void {
    this.line.drop(reason);
  }

  private async listen(): Promise<void> {
    this.notify.addEventListener('characteristicvaluechanged', this.receive);
    await this.notify.startNotifications();
  }

  private async stopListening(): Promise<void> {
    this.notify.removeEventListener('characteristicvaluechanged', this.receive);
    await this.notify.stopNotifications();
  }

  private async answers(): Promise<boolean> {
    for (let i = 0; i < QUESTIONS; i++) {
      if ((await this.transact('ATI', QUESTION_MS)).raw !== '') return true;
    }
    return false;
  }

  private async writePackets(text: string): Promise<void> {
    const bytes = Uint8Array.from(text, char => char.charCodeAt(0));
    try {
      for (let at = 0; at < bytes.length; at += PACKET_BYTES) {
        const packet = bytes.slice(at, at + PACKET_BYTES);
        if (this.write.properties.writeWithoutResponse) await this.write.writeValueWithoutResponse(packet);
        else await this.write.writeValueWithResponse(packet);
      }
    } catch (error) {
      throw new LinkFailure('link-lost', reasonOf(error));
    }
  }

  private readonly receive = (): void => {
    const { value } = this.notify;
    if (!value) return;
    let text = '';
    for (let i = 0; i < value.byteLength; i++) text += String.fromCharCode(value.getUint8(i));
    this.line.receive(text);
  };
}

function after(ms: number, run: () => void): Unsubscribe {
  const timer = setTimeout(run, ms);
  return () => clearTimeout(timer);
}

async function readServices(server: BluetoothRemoteGATTServer) {
  const characteristics = new Map<string, BluetoothRemoteGATTCharacteristic>();
  const dump: GattDump = [];
  // No service that the page may use is a rejection, not an empty list.
  const services = await server.getPrimaryServices().catch(error => {
    if (error?.name === 'NotFoundError') return [];
    throw error;
  });
  for (const service of services) {
    const found = await service.getCharacteristics().catch(() => []);
    for (const characteristic of found) {
      const key = `${normalizeUuid(service.uuid)} ${normalizeUuid(characteristic.uuid)}`;
      if (!characteristics.has(key)) characteristics.set(key, characteristic);
    }
    dump.push({
      uuid: service.uuid,
      characteristics: found.map(({ uuid, properties }) => ({ uuid, properties: wordsOf(properties) })),
    });
  }
  return { dump, find: (service: string, uuid: string) => characteristics.get(`${service} ${uuid}`) };
}

function wordsOf(properties: BluetoothCharacteristicProperties): string[] {
  const words = ['notify', 'indicate', 'write', 'writeWithoutResponse'] as const;
  return words.filter(word => properties[word]);
}
