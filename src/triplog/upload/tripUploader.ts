import { Emitter } from '../../platform/emitter';
import { reasonOf } from '../../platform/errors';
import type { Uri } from '../../platform/files';
import type { KvStore } from '../../platform/kvStore';
import { getRecord, isFlag, isNumber, isRecord, isText, orNull, usableOf } from '../../platform/records';
import type { RecorderSnapshot } from '../tripRecorder';
import { normalizeCode } from './contract';
import { authorization, errorOf, sendLog, type Transport } from './sendLog';
import type { get, HttpAnswer, networkKind, UploadSecrets } from './uploadTransport';

export interface UploaderDeps extends Transport {
  baseUrl: string;
  store: KvStore;
  secrets: UploadSecrets;
  network: typeof networkKind;
  recorder: { getSnapshot(): RecorderSnapshot; tripUri(fileName: string): Uri };
  /** Deletes the trip of that file; does nothing when there is none. */
  removeTrip(fileName: string): void;
  get: typeof get;
  /** UTC milliseconds. */
  now(): number;
}

export type UploadStatus =
  | 'off'
  | 'idle'
  | 'uploading'
  | 'offline'
  | 'waitingWifi'
  /** The server no longer takes the code; only a new one helps. */
  | 'codeRejected'
  | 'error';

export interface TripUploadSnapshot {
  /** The tester's name; null while nobody is connected. */
  name: string | null;
  wifiOnly: boolean;
  status: UploadStatus;
  /** The file being sent. */
  current: string | null;
  /** Files sent since the first connection on this phone. */
  sentCount: number;
  /** File name to UTC milliseconds, for files sent and not deleted yet. */
  uploaded: Record<string, number>;
  /** File name to the server's reason, for files it will never take. */
  refused: Record<string, string>;
  lastError: string | null;
}

type StoredUpload = Pick<TripUploadSnapshot, 'name' | 'wifiOnly' | 'sentCount' | 'uploaded' | 'refused'>;

export type ConnectResult = 'ok' | 'malformed' | 'offline' | 'rejected' | 'failed' | 'cancelled';

const STORE_KEY = 'trip-upload';
const ACCEPTED = [200, 201];
const CODE_REVOKED = 401;
/** An earlier answer was lost: names hold the time and a random id, so it is the same log. */
const ALREADY_THERE = 409;
const REFUSED_FOR_GOOD = [400, 413];
const FINAL = [...ACCEPTED, ALREADY_THERE, ...REFUSED_FOR_GOOD];

/** Files that still have to be sent, oldest first. */
export function pendingLogs(
  { trips, current }: Pick<RecorderSnapshot, 'trips' | 'current'>,
  { uploaded, refused }: Pick<TripUploadSnapshot, 'uploaded' | 'refused'>,
): string[] {
  return trips
    .filter(({ id, fileName }) => id !== current?.id && !(fileName in uploaded) && !(fileName in refused))
    .toSorted((a, b) => a.startUtcMs - b.startUtcMs)
    .map(({ fileName }) => fileName);
}

/** Sends a tester's finished trip files to the developers, and deletes each that arrived. */
export class TripUploader {
  private readonly changes = new Emitter<[]>();
  private snapshot: TripUploadSnapshot;
  private running: Promise<void> | null = null;
  private runAgain = false;
  /** Changes with every connect and disconnect: a pass must not go on for somebody else. */
  private connection = 0;

  constructor(private readonly deps: UploaderDeps) {
    const { name, wifiOnly, sentCount, uploaded, refused } = getRecord<StoredUpload>(deps.store, STORE_KEY, {
      name: [orNull(isText), null],
      wifiOnly: [isFlag, true],
      sentCount: [isNumber, 0],
      uploaded: [isRecord, {}],
      refused: [isRecord, {}],
    });
    this.snapshot = {
      name,
      wifiOnly,
      status: name === null ? 'off' : 'idle',
      current: null,
      sentCount,
      uploaded: usableOf(uploaded, isNumber),
      refused: pick(usableOf<string>(refused, isText), (_, error) => !wasTooLarge(error)),
      lastError: null,
    };
  }

  getSnapshot = (): TripUploadSnapshot => this.snapshot;

  /** The listener is called after every change of the snapshot. */
  subscribe = (listener: () => void): (() => void) => this.changes.on(listener);

  pending(): string[] {
    return pendingLogs(this.deps.recorder.getSnapshot(), this.snapshot);
  }

  /** `confirm` hears the tester's name before anything is stored. */
  async connect(
    text: string,
    confirm: (name: string) => boolean | Promise<boolean> = () => true,
  ): Promise<ConnectResult> {
    const { baseUrl, get, secrets } = this.deps;
    const code = normalizeCode(text);
    if (code === null) return 'malformed';
    let answer: HttpAnswer;
    try {
      answer = await get(`${baseUrl}/me`, authorization(code));
    } catch {
      return 'offline';
    }
    if (answer.status === CODE_REVOKED) return 'rejected';
    const name = answer.status === 200 ? nameOf(answer) : null;
    if (name === null) return 'failed';
    if (!(await confirm(name))) return 'cancelled';
    await secrets.set(code);
    this.connection += 1;
    this.update({ name, status: 'idle', lastError: null });
    this.runUnattended();
    return 'ok';
  }

  /** Lets a file that is under way arrive. */
  async disconnect(): Promise<void> {
    this.connection += 1;
    const { connection } = this;
    this.update({ name: null, status: 'off', current: null, lastError: null });
    await this.deps.secrets.clear();
    // Whoever started the run hears of its failure.
    await this.running?.catch(() => {});
    if (connection === this.connection) this.update({ status: 'off', current: null });
  }

  setWifiOnly(wifiOnly: boolean): void {
    this.update({ wifiOnly });
    if (!wifiOnly) this.runUnattended();
  }

  /** Sends what is pending. While that goes on, asking again adds one more pass. */
  run(): Promise<void> {
    if (this.running) this.runAgain = true;
    else this.running = this.runPasses();
    return this.running;
  }

  private async runPasses(): Promise<void> {
    // A listener may ask for a run during the first pass: by then `running` has to be set.
    await null;
    try {
      do {
        this.runAgain = false;
        await this.pass();
      } while (this.runAgain && this.snapshot.status === 'idle');
    } catch (error) {
      if (this.snapshot.name !== null) this.rest('error', reasonOf(error));
      throw error;
    } finally {
      this.running = null;
    }
  }

  /** The snapshot tells of a failure. */
  private runUnattended(): void {
    this.run().catch(() => {});
  }

  private async pass(): Promise<void> {
    const { connection } = this;
    const { name, status } = this.snapshot;
    if (name === null || status === 'codeRejected') return;
    const pending = this.pending();
    if (pending.length === 0) return this.rest('idle');
    const code = await this.deps.secrets.get();
    if (connection !== this.connection) return;
    if (code === null) return this.update({ name: null, status: 'off' });
    const network = await this.deps.network();
    if (connection !== this.connection) return;
    if (network === 'none') return this.rest('offline');
    if (this.snapshot.wifiOnly && network !== 'wifi') return this.rest('waitingWifi');

    for (const fileName of pending) {
      // The driver may have deleted it meanwhile.
      if (!this.pending().includes(fileName)) continue;
      this.update({ status: 'uploading', current: fileName });
      let answer: HttpAnswer;
      try {
        answer = await this.send(fileName, code);
      } catch (error) {
        if (connection === this.connection) this.rest('error', reasonOf(error));
        return;
      }
      const { status } = answer;
      if (FINAL.includes(status)) {
        const tester = await this.testerBehind(answer, code);
        const isConnected = connection === this.connection;
        if (tester === null) {
          if (isConnected) this.rest('error', "the answer was not the upload server's");
          return;
        }
        if (isConnected) this.update({ name: tester });
      }
      if (ACCEPTED.includes(status)) {
        this.noteArrival(fileName);
        this.deps.removeTrip(fileName);
        this.update({});
      } else if (status === ALREADY_THERE) {
        this.noteArrival(fileName);
      } else if (REFUSED_FOR_GOOD.includes(status)) {
        this.update({ refused: { ...this.snapshot.refused, [fileName]: errorOf(answer) } });
      } else if (connection === this.connection) {
        if (status === CODE_REVOKED) return this.rest('codeRejected', null);
        return this.rest('error', `${status} ${errorOf(answer)}`);
      }
      if (connection !== this.connection) return;
    }
    this.rest('idle', null);
  }

  private send(fileName: string, code: string): Promise<HttpAnswer> {
    const { baseUrl, recorder } = this.deps;
    return sendLog(this.deps, { baseUrl, fileName, uri: recorder.tripUri(fileName), code });
  }

  /**
   * Hotel networks and proxies answer for servers they know nothing of, and the phone's copy is the only one. So an
   * answer counts only when it is no web page and the server still knows the tester. Gives the name that the tester has
   * there by now, or null for an answer that doesn't count.
   */
  private async testerBehind({ body, status }: HttpAnswer, code: string): Promise<string | null> {
    if (ACCEPTED.includes(status) && body !== '' && !isJson(body)) return null;
    const { baseUrl, get } = this.deps;
    const headers = { ...authorization(code), 'Cache-Control': 'no-cache' };
    const tester = await get(`${baseUrl}/me`, headers).catch(() => null);
    return tester?.status === 200 ? nameOf(tester) : null;
  }

  /** Noted before the file is deleted: should the app end in between, it is not sent twice. */
  private noteArrival(fileName: string): void {
    const { uploaded, sentCount } = this.snapshot;
    this.update({ uploaded: { ...uploaded, [fileName]: this.deps.now() }, sentCount: sentCount + 1 });
  }

  private rest(status: UploadStatus, lastError = this.snapshot.lastError): void {
    this.update({ status, current: null, lastError });
  }

  private update(change: Partial<TripUploadSnapshot>): void {
    const next = { ...this.snapshot, ...change };
    const { trips, tripsKnown } = this.deps.recorder.getSnapshot();
    if (tripsKnown) {
      const listed = new Set(trips.map(({ fileName }) => fileName));
      next.uploaded = pick(next.uploaded, fileName => listed.has(fileName));
      next.refused = pick(next.refused, fileName => listed.has(fileName));
    }
    this.snapshot = next;
    this.store(next);
    this.changes.emit();
  }

  private store({ name, wifiOnly, sentCount, uploaded, refused }: StoredUpload): void {
    try {
      this.deps.store.setJson(STORE_KEY, { name, wifiOnly, sentCount, uploaded, refused });
    } catch (error) {
      // Sending must go on when the disk is full: it is what makes room again.
      console.warn('the state of the upload is not stored', error);
    }
  }
}

/** Refused by an earlier limit: parts get such files through. */
function wasTooLarge(error: string): boolean {
  return error.includes('413 Payload Too Large') || error === 'too large';
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

function nameOf({ body }: HttpAnswer): string | null {
  try {
    const { name } = JSON.parse(body);
    return typeof name === 'string' ? name : null;
  } catch {
    return null;
  }
}

function pick<Value>(
  record: Record<string, Value>,
  keeps: (key: string, value: Value) => boolean,
): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => keeps(key, value)));
}
