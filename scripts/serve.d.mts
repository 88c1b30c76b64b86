export function serve(
  folders: Record<string, string>,
  options?: { port?: number; compresses?: boolean },
): Promise<{ url: string; close(): Promise<void> }>;
