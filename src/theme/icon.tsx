import { memo } from 'react';
import { View } from 'react-native';
import { type IconName, SymbolIcon } from '../platform/symbolIcon';

export interface IconProps {
  name: IconName;
  size?: number;
  color: string;
}

/** Drawn again only when it is another one: long lists hold many. */
export const Icon = memo(function Icon({ name, size = 24, color }: IconProps) {
  // The view keeps its size in a tight row, where a bare drawing would shrink.
  return (
    <View style={{ width: size, height: size }}>
      <SymbolIcon name={name} size={size} color={color} />
    </View>
  );
});
