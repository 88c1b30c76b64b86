export type SideWork = <Result>(what: string, work: () => Result) => Result | undefined;

/**
 * Does what others want of the position: trip rows, speed limits, cameras. When that fails the position goes on without it,
 * and the first failure of each is told.
 */
export function sideWork(error: (text: string) => void): SideWork {
  const failed = new Set<string>();
  return (what, work) => {
    try {
      return work();
    } catch (reason) {
      if (!failed.has(what)) error(`position goes on without its ${what}: ${(reason as Error).message}`);
      failed.add(what);
      return undefined;
    }
  };
}
