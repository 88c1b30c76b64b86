export function serve(
  folders: Record<string, string>,
  options?: { port?: number },
): Promise<{ url: string; close(): Promise<void> }>;
