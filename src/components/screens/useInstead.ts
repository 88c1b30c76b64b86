import { useEffect } from 'react';
import { useScreens } from '../../platform/screens';

/** Leads on where a screen has nothing to show: its address may be old, or cut short. Null while it has. */
export function useInstead(path: string | null): void {
  const { replace } = useScreens();
  useEffect(() => {
    if (path) replace(path);
  }, [path, replace]);
}
