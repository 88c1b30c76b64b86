import { router, useFocusEffect } from 'expo-router';
import { useCallback } from 'react';

/** In place of a screen that isn't there for this driver: leads to the map, which already lies below. */
export function BackToMap() {
  useFocusEffect(useCallback(() => router.dismissTo('/'), []));
  return null;
}
