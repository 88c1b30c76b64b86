import type { Uri } from './store/syncFiles';

export async function shareText(message: string): Promise<void> {
  fake.shared.push(message);
}

export async function shareFile(
  file: Uri,
  _options: { mimeType: string; uti: string; title?: string },
): Promise<void> {
  fake.shared.push(file);
}

export const fake = {
  /** Texts and files, in order. */
  shared: [] as string[],
  reset(): void {
    fake.shared = [];
  },
};
