// For `page.addInitScript`.

/**
 * Makes Chromium's workers wait for the page as Safari's do. While the page is busy none can open, remove or measure a file, and one that
 * closes a file or lets it grow stands still. A file can be open only once.
 */
export function keepSafariFiles(): void {
  const inWorker = () => {
    const post = self.postMessage.bind(self);
    /** The page's answer turns the value to 1. */
    const askPage = () => {
      const answer = new Int32Array(new SharedArrayBuffer(4));
      post({ pageAnswer: answer });
      return answer;
    };
    // Each request goes to the browser and back by way of the page.
    const WAYS = [1, 2];
    const standStill = () => {
      for (const _ of WAYS) Atomics.wait(askPage(), 0, 0);
    };
    const wait = async () => {
      for (const _ of WAYS) {
        const answer = askPage();
        while (Atomics.load(answer, 0) === 0) await new Promise(done => setTimeout(done));
      }
    };
    const delay = (owner: object, names: string[]) => {
      const methods = owner as Record<string, (...all: unknown[]) => unknown>;
      for (const name of names) {
        const plain = methods[name];
        methods[name] = async function (...all) {
          await wait();
          return plain.apply(this, all);
        };
      }
    };
    delay(self, ['fetch']);
    delay(Blob.prototype, ['arrayBuffer', 'text']);
    delay(StorageManager.prototype, ['getDirectory', 'estimate', 'persist', 'persisted']);
    delay(FileSystemDirectoryHandle.prototype, ['getFileHandle', 'getDirectoryHandle', 'removeEntry']);
    delay(FileSystemFileHandle.prototype, ['getFile']);

    /** What each open file can take without growing. */
    const rooms = new WeakMap<FileSystemSyncAccessHandle, number>();
    const grow = (file: FileSystemSyncAccessHandle, size: number) => {
      if (size <= rooms.get(file)!) return;
      standStill();
      rooms.set(file, Math.max(2 ** 20, 2 * size));
    };
    const { createSyncAccessHandle } = FileSystemFileHandle.prototype;
    FileSystemFileHandle.prototype.createSyncAccessHandle = async function () {
      await wait();
      const file = await createSyncAccessHandle.call(this);
      rooms.set(file, file.getSize());
      return file;
    };
    const { write, truncate, close } = FileSystemSyncAccessHandle.prototype;
    Object.assign(FileSystemSyncAccessHandle.prototype, {
      write(
        this: FileSystemSyncAccessHandle,
        bytes: ArrayBufferView<ArrayBuffer>,
        options?: { at?: number },
      ) {
        grow(this, (options?.at ?? 0) + bytes.byteLength);
        return write.call(this, bytes, options);
      },
      truncate(this: FileSystemSyncAccessHandle, size: number) {
        grow(this, size);
        truncate.call(this, size);
      },
      close(this: FileSystemSyncAccessHandle) {
        close.call(this);
        standStill();
      },
    });
  };

  // A worker may begin with a blob, whose address is soon withdrawn.
  const blobs = new Map<string, Blob>();
  const { createObjectURL } = URL;
  URL.createObjectURL = (blob: Blob) => {
    const url = createObjectURL.call(URL, blob);
    blobs.set(url, blob);
    return url;
  };
  const Plain = Worker;
  globalThis.Worker = class extends Plain {
    constructor(url: string | URL, options?: WorkerOptions) {
      const address = new URL(url, location.href).href;
      const own = blobs.get(address) ?? `importScripts(${JSON.stringify(address)});`;
      super(createObjectURL.call(URL, new Blob([`(${inWorker})();\n`, own])), options);
      this.addEventListener('message', event => {
        const answer: Int32Array | undefined = event.data?.pageAnswer;
        if (!answer) return;
        event.stopImmediatePropagation();
        Atomics.store(answer, 0, 1);
        Atomics.notify(answer, 0);
      });
    }
  };
}
