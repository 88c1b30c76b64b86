/** The phone's own notice that an update is ready. */
export interface AppNotice {
  /** Posted or not; may throw. */
  showUpdateNotice(title: string, text: string, channel: string, link: string): boolean;
  cancelUpdateNotice(): void;
}

/** A page is only seen while it is open, where the app says the same itself. */
export const appNotice: AppNotice | null = null;
