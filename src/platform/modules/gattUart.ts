/** A device's services and characteristics. */
export type GattDump = { uuid: string; characteristics: { uuid: string; properties: string[] }[] }[];

/** A UART service of a family of devices. Without `notify` or `write` the properties decide. */
export interface UartProfile {
  id: string;
  service: string;
  notify?: string;
  write?: string;
}

export interface UartCandidate {
  /** The profile's id, or "heuristic". */
  profileId: string;
  service: string;
  notify: string;
  write: string;
}

const NOTIFY = ['notify', 'indicate'];
const WRITE = ['write', 'writeWithoutResponse'];

/** Services that every device has for other purposes. */
const COMMON_SERVICES = ['1800', '1801', '180A', '180F', 'FEF5'];

/** Upper case, and the short form where there is one. */
export function normalizeUuid(uuid: string): string {
  const text = uuid.trim().toUpperCase();
  return /^0000([0-9A-F]{4})-0000-1000-8000-00805F9B34FB$/.exec(text)?.[1] ?? text;
}

/** Where a device's UART may be, best guess first: the known profiles in their order, then look-alikes. */
export function selectUartCandidates(dump: GattDump, profiles: readonly UartProfile[]): UartCandidate[] {
  const services = dump.map(({ uuid, characteristics }) => ({
    uuid: normalizeUuid(uuid),
    characteristics: characteristics.map(({ uuid, properties }) => ({
      uuid: normalizeUuid(uuid),
      properties,
    })),
  }));
  type Characteristics = (typeof services)[number]['characteristics'];
  const able = (characteristics: Characteristics, words: string[]) =>
    characteristics.filter(({ properties }) => properties.some(property => words.includes(property)));
  const find = (characteristics: Characteristics, uuid: string | undefined, words: string[]) =>
    uuid === undefined
      ? able(characteristics, words)[0]
      : characteristics.find(characteristic => characteristic.uuid === normalizeUuid(uuid));

  const candidates: UartCandidate[] = [];
  for (const profile of profiles) {
    const service = services.find(({ uuid }) => uuid === normalizeUuid(profile.service));
    if (!service) continue;
    const notify = find(service.characteristics, profile.notify, NOTIFY);
    const write = find(service.characteristics, profile.write, WRITE);
    if (notify && write) {
      candidates.push({
        profileId: profile.id,
        service: service.uuid,
        notify: notify.uuid,
        write: write.uuid,
      });
    }
  }
  const known = new Set(candidates.map(({ service }) => service));
  for (const { uuid, characteristics } of services) {
    if (known.has(uuid) || isCommonService(uuid)) continue;
    const notify = able(characteristics, NOTIFY);
    const write = able(characteristics, WRITE);
    if (notify.length !== 1 || write.length !== 1) continue;
    candidates.push({ profileId: 'heuristic', service: uuid, notify: notify[0].uuid, write: write[0].uuid });
  }
  return candidates;
}

/** 18F0 lies among the standard services but is an adapter maker's own. */
function isCommonService(uuid: string): boolean {
  return COMMON_SERVICES.includes(uuid) || (/^18[0-9A-F]{2}$/.test(uuid) && uuid !== '18F0');
}
