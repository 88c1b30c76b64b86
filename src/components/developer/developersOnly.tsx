import type { ComponentType } from 'react';
import { useDeveloperTools } from '../../providers/useDeveloperTools';
import { BackToMap } from '../screens/BackToMap';

/** A link from outside opens the screen only for those who also find it in the menu. */
export function developersOnly(Screen: ComponentType): ComponentType {
  return function DevelopersOnly() {
    return useDeveloperTools() ? <Screen /> : <BackToMap />;
  };
}
