import { useEffect } from 'react';
import { useHasUsableMap } from '../../config/packStyle';
import { useScreens } from '../../platform/screens';
import { FirstMap } from './FirstMap';

/** Stands in front of the home screen until there is a map to show. */
export function MapSetup() {
  const { dismissAll } = useScreens();
  const hasMap = useHasUsableMap();
  useEffect(() => {
    if (hasMap) dismissAll();
  }, [hasMap, dismissAll]);
  return <FirstMap />;
}
