import type { Disk, DiskFile } from './disk';

/** A disk writes so many bytes at a time, in an order of its own. */
const BLOCK = 4096;

/** A disk for tests. `capacity` is shared by all files, like a browser's quota. */
export class MemoryDisk implements Disk {
  capacity = Infinity;
  private readonly files = new Map<string, MemoryFile>();
  private created = 0;

  names(): string[] {
    return [...this.files.keys()];
  }

  file(name: string): DiskFile {
    let file = this.files.get(name);
    if (!file) {
      file = new MemoryFile(this);
      this.files.set(name, file);
    }
    return file;
  }

  create(): string {
    this.created += 1;
    const name = String(this.created);
    this.file(name);
    return name;
  }

  close(): void {}

  remove(name: string): void {
    this.files.delete(name);
  }

  /** Whether a power cut would cost nothing of the file. */
  isFlushed(name: string): boolean {
    return this.files.get(name)?.isFlushed ?? false;
  }

  used(): number {
    let bytes = 0;
    for (const file of this.files.values()) bytes += file.getSize();
    return bytes;
  }

  /** What a restart finds after the app was killed right now. */
  copy(): MemoryDisk {
    const copy = new MemoryDisk();
    copy.capacity = this.capacity;
    copy.created = this.created;
    for (const [name, file] of this.files) {
      const bytes = new Uint8Array(file.getSize());
      file.read(bytes, { at: 0 });
      copy.file(name).write(bytes, { at: 0 });
      copy.file(name).flush();
    }
    return copy;
  }

  /** What a restart finds after the power was cut right now: of what was not flushed, some blocks are lost. */
  afterPowerCut(pick: (below: number) => number): MemoryDisk {
    const left = this.copy();
    for (const [name, file] of this.files) file.loseBlocks(left.file(name), pick);
    return left;
  }
}

class MemoryFile implements DiskFile {
  private bytes = new Uint8Array(0);
  private size = 0;
  private flushedSize = 0;
  /** The blocks written since the last flush, as they were before. */
  private readonly before = new Map<number, Uint8Array<ArrayBuffer>>();

  constructor(private readonly disk: MemoryDisk) {}

  get isFlushed(): boolean {
    return this.before.size === 0;
  }

  getSize(): number {
    return this.size;
  }

  read(into: Uint8Array, { at }: { at: number }): number {
    const part = this.bytes.subarray(at, Math.min(this.size, at + into.length));
    into.set(part);
    return part.length;
  }

  write(bytes: Uint8Array, { at }: { at: number }): number {
    const end = at + bytes.length;
    if (end > this.size) this.truncate(end);
    this.keepBefore(at, end);
    this.bytes.set(bytes, at);
    return bytes.length;
  }

  truncate(size: number): void {
    if (size > this.size && this.disk.used() + size - this.size > this.disk.capacity) {
      throw new DOMException('the disk is full', 'QuotaExceededError');
    }
    if (size > this.bytes.length) {
      const grown = new Uint8Array(Math.max(size, this.bytes.length * 2));
      grown.set(this.bytes.subarray(0, this.size));
      this.bytes = grown;
    }
    this.keepBefore(size, this.size);
    this.bytes.fill(0, size, this.size);
    this.size = size;
  }

  flush(): void {
    this.before.clear();
    this.flushedSize = this.size;
  }

  loseBlocks(copy: DiskFile, pick: (below: number) => number): void {
    if (this.isFlushed) return;
    for (const [block, content] of this.before) {
      if (pick(2) === 0) copy.write(content, { at: block * BLOCK });
    }
    copy.truncate(pick(2) === 0 ? this.flushedSize : this.size);
    copy.flush();
  }

  private keepBefore(from: number, end: number): void {
    for (let block = Math.floor(from / BLOCK); block * BLOCK < end; block++) {
      if (this.before.has(block)) continue;
      const content = new Uint8Array(BLOCK);
      content.set(this.bytes.subarray(block * BLOCK, (block + 1) * BLOCK));
      this.before.set(block, content);
    }
  }
}
