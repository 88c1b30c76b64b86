/*
 * Frames the gallery's samples on two levels: a group with a large heading, and inside it items
 * that put a small caption above a tinted stage. Both take the caption as a pair of languages and
 * pick the words while rendering. Sample controls can be given the shared empty handler, which
 * fills a required callback without any effect.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { MAP_MAX_FONT_SCALE } from '../../theme/fontScale';
import { usePalette } from '../../theme/palette';
import { SectionLabel } from '../../theme/section';
import { FontScaleLimit, T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { type Bilingual, useBilingual } from './bilingual';
import type { DatedSamples } from './gallerySamples';

export interface GroupProps {
  samples: DatedSamples;
}

interface CaptionedProps {
  caption: Bilingual;
  children: ReactNode;
}

export function Group({ caption, children }: CaptionedProps) {
  const say = useBilingual();
  return (
    <View style={styles.group}>
      <SectionLabel>
        <T w="semibold" size={17}>
          {say(caption)}
        </T>
      </SectionLabel>
      {children}
    </View>
  );
}

/** Components in one state, on a stage that stands for the map. */
export function Item({ caption, children }: CaptionedProps) {
  // The stage's colour comes from the palette at render time, so it can't stand in the static
  // style and is laid over it below.
  const { line } = usePalette();
  const say = useBilingual();
  return (
    <View style={styles.item}>
      <SectionLabel>{say(caption)}</SectionLabel>
      <View style={[styles.stage, { backgroundColor: line }]}>
        <FontScaleLimit max={MAP_MAX_FONT_SCALE}>{children}</FontScaleLimit>
      </View>
    </View>
  );
}

/** What every control of the gallery does. */
export const nothing = () => {};

const styles = StyleSheet.create({
  group: { gap: 16, paddingTop: 10 },
  item: { gap: 6 },
  stage: {
    gap: 10,
    // Leaves the components as much width as they have on the map.
    marginHorizontal: -10,
    paddingHorizontal: 8,
    paddingVertical: 12,
    borderRadius: Radius.rL,
    borderCurve: 'continuous',
  },
});
