/** The build that this page runs, as the build step wrote it into the page; null in development. */
export interface RunningBuild {
  id: string;
  createdAt: string;
  /** The commit of the sources; null when they came without their history. */
  commit: string | null;
}

const text = document.querySelector<HTMLMetaElement>('meta[name="build"]')?.content;

export const runningBuild: RunningBuild | null = text ? JSON.parse(text) : null;
