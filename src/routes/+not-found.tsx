import { router, useFocusEffect } from 'expo-router';
import { useCallback } from 'react';

/** Old and mistyped addresses lead to the map, which already lies below. */
export default function NotFound() {
  useFocusEffect(useCallback(() => router.dismissTo('/'), []));
  return null;
}
