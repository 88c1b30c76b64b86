import type { Disk, DiskFile } from './disk';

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

  /** What a restart finds after the power was cut right now. */
  copy(): MemoryDisk {
    const copy = new MemoryDisk();
    copy.capacity = this.capacity;
    copy.created = this.created;
    for (const [name, file] of this.files) {
      const bytes = new Uint8Array(file.getSize());
      file.read(bytes, { at: 0 });
      copy.file(name).write(bytes, { at: 0 });
    }
    return copy;
  }
}

class MemoryFile implements DiskFile {
  isFlushed = true;
  private bytes = new Uint8Array(0);
  private size = 0;

  constructor(private readonly disk: MemoryDisk) {}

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
    this.bytes.set(bytes, at);
    this.isFlushed = false;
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
    this.bytes.fill(0, size, this.size);
    this.size = size;
  }

  flush(): void {
    this.isFlushed = true;
  }
}
