import { createContext, type ReactNode, useContext } from 'react';
import { StyleSheet, Text, type TextProps, type TextStyle } from 'react-native';
import { FitText } from '../platform/controls';
import { useWindow } from '../platform/display';
import { MAX_FONT_SCALE, scaledText } from './fontScale';
import { usePalette } from './palette';
import { Font } from './tokens';

const FontScaleContext = createContext(MAX_FONT_SCALE);

/** Caps the user's text size for every `T` inside. The nearest limit counts, also when it allows more. */
export function FontScaleLimit({ max, children }: { max: number; children: ReactNode }) {
  return <FontScaleContext.Provider value={max}>{children}</FontScaleContext.Provider>;
}

/** By what they say. There are few: the weights and colours of the app, and its text sizes. */
const registeredStyles = new Map<string, TextStyle>();

/** The same style, known to a browser by a class: writing it out for each text would take longer than all else of it. */
function registered(style: TextStyle): TextStyle {
  const key = JSON.stringify(style);
  const known = registeredStyles.get(key) ?? StyleSheet.create({ style }).style;
  registeredStyles.set(key, known);
  return known;
}

// Browsers measure in whole pixels: text that is wider by a fraction counts as fitting and would end in "…".
const FITTED = registered({ flexShrink: 1, textOverflow: 'clip' });

/** A browser then evens the lines out, and no word is left alone. */
export const EVEN_LINES: TextStyle = { textWrap: 'balance' };

export interface TProps extends TextProps {
  /** Weight. */
  w?: keyof typeof Font;
  /** Points, at the usual text size. */
  size?: number;
  color?: string;
  /** Shrinks the text, to half its size at least, until it fits one line or the given number of lines. */
  fit?: boolean | number;
}

/** Text in the app's font, as large as the user wants it within the limits of its place. */
export function T({
  w = 'regular',
  size = 15,
  color,
  fit = false,
  maxFontSizeMultiplier,
  style,
  ...props
}: TProps) {
  const palette = usePalette();
  const { fontScale } = useWindow();
  const limit = useContext(FontScaleContext);
  const { fontSize = size, lineHeight } = StyleSheet.flatten(style) ?? {};
  const scale = Math.min(fontScale, maxFontSizeMultiplier ?? limit);
  const styles = [
    registered({ fontFamily: Font[w], color: color ?? palette.text }),
    fit !== false && FITTED,
    style,
    registered(scaledText({ fontSize, lineHeight }, scale)),
  ];
  // The size is already the scaled one: the platform must not scale it again.
  if (fit === false) return <Text allowFontScaling={false} {...props} style={styles} />;
  const lines = props.numberOfLines ?? Number(fit);
  return <FitText allowFontScaling={false} {...props} lines={lines} style={styles} />;
}
