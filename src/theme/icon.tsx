import { View } from 'react-native';
import { type IconName, SymbolIcon } from '../platform/icon';

export function Icon({ name, size = 24, color }: { name: IconName; size?: number; color: string }) {
  // The view keeps its size in a tight row, where a bare drawing would shrink.
  return (
    <View style={{ width: size, height: size }}>
      <SymbolIcon name={name} size={size} color={color} />
    </View>
  );
}
