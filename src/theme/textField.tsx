/*
 * Draws a rounded one-line input with an optional icon. The outer view plays the part of the
 * field: it has the background and shows the focus in its border, while the input inside reports
 * focus and blur. Text size follows the user's setting up to a cap.
 */
import { useState } from 'react';
import { StyleSheet, TextInput, type TextInputProps, View } from 'react-native';
import { useWindow } from '../platform/display';
import type { IconName } from '../platform/symbolIcon';
import { INPUT_MAX_FONT_SCALE, scaledText } from './fontScale';
import { Icon } from './icon';
import { usePalette } from './palette';
import { useOnCard } from './section';
import { Font, Radius } from './tokens';

const FONT_SIZE = 16;

export interface TextFieldProps extends TextInputProps {
  icon?: IconName;
  /** Stands in the empty field, and names it for screen readers. */
  placeholder: string;
}

/** One line to type into. */
export function TextField({ icon, placeholder, style, ...props }: TextFieldProps) {
  const { groupBg, secBg, text, text2, accent } = usePalette();
  const [focused, setFocused] = useState(false);
  const { fontScale } = useWindow();
  // The scale is worked out here, which is why the input has allowFontScaling off: the platform
  // would otherwise enlarge the text a second time.
  const size = scaledText({ fontSize: FONT_SIZE }, Math.min(fontScale, INPUT_MAX_FONT_SCALE));
  // Elsewhere fields have the colour of cards.
  const backgroundColor = useOnCard() ? secBg : groupBg;
  // The border is there without focus too, in the background's colour, so focusing changes a
  // colour and moves nothing.
  return (
    <View style={[styles.field, { backgroundColor, borderColor: focused ? accent : backgroundColor }]}>
      {icon ? <Icon name={icon} size={20} color={text2} /> : null}
      <TextInput
        aria-label={placeholder}
        placeholder={placeholder}
        placeholderTextColor={text2}
        allowFontScaling={false}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        style={[styles.input, size, { color: text }, style]}
        {...props}
      />
    </View>
  );
}

/**
 * The input's 49 points are the field's 52 less two borders of 1.5, so it fills the height within
 * them.
 */
const styles = StyleSheet.create({
  field: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    minHeight: 52,
    paddingLeft: 15,
    paddingRight: 8,
    borderWidth: 1.5,
    borderRadius: Radius.pill,
  },
  input: {
    flex: 1,
    minWidth: 0,
    minHeight: 49,
    fontFamily: Font.regular,
    // A browser would frame the input alone.
    ...({ outlineStyle: 'none' } as object),
  },
});
