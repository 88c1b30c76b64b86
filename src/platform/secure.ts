import { PlatformError } from './errors';

/** The key can't leave the browser, so a copy of the database alone gives nothing away. */
interface Sealed {
  iv: Uint8Array<ArrayBuffer>;
  bytes: ArrayBuffer;
}

const DATABASE = 'vurov-secrets';
const KEY = 'key';

export async function getSecret(name: string): Promise<string | null> {
  const { key, sealed } = await transaction('readonly', store => ({
    key: store('keys').get(KEY) as IDBRequest<CryptoKey | undefined>,
    sealed: store('secrets').get(name) as IDBRequest<Sealed | undefined>,
  }));
  if (!sealed) return null;
  if (!key) throw new PlatformError('failed', `the key of the secret "${name}" is gone`);
  const bytes = await crypto.subtle.decrypt(cipher(sealed.iv, name), key, sealed.bytes).catch(() => {
    throw new PlatformError('failed', `the secret "${name}" is damaged`);
  });
  return new TextDecoder().decode(bytes);
}

export async function setSecret(name: string, value: string): Promise<void> {
  const key = await ownKey();
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const bytes = await crypto.subtle.encrypt(cipher(iv, name), key, new TextEncoder().encode(value));
  await transaction('readwrite', store => ({
    put: store('secrets').put({ iv, bytes } satisfies Sealed, name),
  }));
}

export async function removeSecret(name: string): Promise<void> {
  await transaction('readwrite', store => ({ removed: store('secrets').delete(name) }));
}

export function randomBytes(count: number): Uint8Array {
  const bytes = new Uint8Array(count);
  // The browser gives at most so many at once.
  for (let at = 0; at < count; at += 65_536) crypto.getRandomValues(bytes.subarray(at, at + 65_536));
  return bytes;
}

/** Under its name, so that a stored value can't be passed off as another secret. */
const cipher = (iv: BufferSource, name: string): AesGcmParams => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(name),
});

async function ownKey(): Promise<CryptoKey> {
  const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ]);
  // `add` fails when a key is there, maybe from a call at the same time; the first one counts.
  await transaction('readwrite', store => ({ added: ignoreExisting(store('keys').add(fresh, KEY)) }));
  const { key } = await transaction('readonly', store => ({
    key: store('keys').get(KEY) as IDBRequest<CryptoKey>,
  }));
  return key;
}

function ignoreExisting<T>(request: IDBRequest<T>): IDBRequest<T> {
  request.onerror = event => {
    if (request.error?.name === 'ConstraintError') event.preventDefault();
  };
  return request;
}

type Results<Requests> = { [Name in keyof Requests]: Requests[Name] extends IDBRequest<infer T> ? T : never };

/** Runs the requests in one transaction; resolves when it is on the disk. */
async function transaction<Requests extends Record<string, IDBRequest>>(
  mode: IDBTransactionMode,
  run: (store: (name: 'keys' | 'secrets') => IDBObjectStore) => Requests,
): Promise<Results<Requests>> {
  const database = await openDatabase();
  try {
    return await new Promise((resolve, reject) => {
      const all = database.transaction(['keys', 'secrets'], mode, { durability: 'strict' });
      const requests = run(name => all.objectStore(name));
      const result = ([name, request]: [string, IDBRequest]) => [
        name,
        request.error ? undefined : request.result,
      ];
      all.oncomplete = () =>
        resolve(Object.fromEntries(Object.entries(requests).map(result)) as Results<Requests>);
      all.onabort = () => reject(storageError(all.error));
    });
  } finally {
    database.close();
  }
}

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open(DATABASE, 1);
    opening.onupgradeneeded = () => {
      opening.result.createObjectStore('keys');
      opening.result.createObjectStore('secrets');
    };
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => reject(storageError(opening.error));
  });
}

function storageError(error: DOMException | null): PlatformError {
  const kind = error?.name === 'QuotaExceededError' ? 'space' : 'failed';
  return new PlatformError(kind, `secure store: ${error?.message ?? 'aborted'}`);
}
