import { StyleSheet } from 'react-native';
import Animated from 'react-native-reanimated';
import { useFocused } from '../../platform/screens';
import { MapBlur } from '../../theme/glass';
import { useSheetClosing } from '../../theme/sheetClosing';

const FADE_MS = 150;
const FADE = { transitionProperty: 'opacity', transitionTimingFunction: 'ease-in-out' } as const;

/** Blurs the home screen while a sheet lies over it, and lets it come back as soon as the sheet starts to go. */
export function SheetBlur() {
  const isClosing = useSheetClosing();
  const isFocused = useFocused();
  const fading = {
    // At 0 the phone leaves the blur out; anything above costs as much as the whole of it, in every frame.
    opacity: isFocused || isClosing ? 0 : 1,
    // What covered the screen may have gone at once, as pages do in a browser: the map has been in sight since then.
    transitionDuration: isFocused && !isClosing ? 0 : FADE_MS,
  };
  return (
    <Animated.View style={[styles.cover, FADE, fading]}>
      <MapBlur intensity={40} />
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  cover: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
});
