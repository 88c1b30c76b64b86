export function writeServiceWorker(
  folder: string,
  options?: { message?: string | null; servers?: string[] },
): void;
