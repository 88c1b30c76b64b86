import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useInsets, useWindow } from '../../platform/display';
import type { IconName } from '../../platform/symbolIcon';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { T } from '../../theme/text';
import { PageMaxWidth, Radius } from '../../theme/tokens';

interface SetupPageProps {
  /** Stays above the content while that scrolls. */
  top?: ReactNode;
  /** The way on stays below the content, within reach of the thumb; beside it on a phone held sideways. */
  bottom: ReactNode;
  children: ReactNode;
}

/** Below that the way on would leave no room for the content above it. */
const STACKED_MIN_HEIGHT = 480;

/** The frame of a question that covers the whole screen. */
export function SetupPage({ top, bottom, children }: SetupPageProps) {
  const { bg } = usePalette();
  const insets = useInsets();
  const { width, height } = useWindow();
  const isSideways = width > height && height < STACKED_MIN_HEIGHT;
  const padding = {
    paddingTop: insets.top + 16,
    paddingBottom: insets.bottom + 20,
    paddingLeft: insets.left + 24,
    paddingRight: insets.right + 24,
  };
  return (
    <View style={[styles.page, { backgroundColor: bg }, padding]}>
      <View style={styles.column}>
        {top}
        <View style={[styles.parts, isSideways && styles.inRow]}>
          <ScrollView style={styles.fill} contentContainerStyle={styles.content}>
            {children}
          </ScrollView>
          <ScrollView
            style={isSideways ? styles.fill : styles.bottom}
            contentContainerStyle={styles.bottomContent}
          >
            {bottom}
          </ScrollView>
        </View>
      </View>
    </View>
  );
}

/** A title with a long word shrinks, so that no word is broken. */
const TITLE_LINES = 3;

export function SetupHeading({ icon, title, body }: { icon: IconName; title: string; body: string }) {
  const { accent, accentA, text2 } = usePalette();
  return (
    <>
      <View style={[styles.tile, { backgroundColor: accentA }]}>
        <Icon name={icon} size={30} color={accent} />
      </View>
      <T w="semibold" size={30} fit={TITLE_LINES} style={styles.title} role="heading">
        {title}
      </T>
      <T size={16} color={text2} style={styles.body}>
        {body}
      </T>
    </>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, alignItems: 'center' },
  column: { flex: 1, width: '100%', maxWidth: PageMaxWidth, gap: 16 },
  parts: { flex: 1, gap: 16 },
  inRow: { flexDirection: 'row', gap: 24 },
  fill: { flex: 1 },
  bottom: { flexGrow: 0, flexShrink: 0 },
  bottomContent: { flexGrow: 1, justifyContent: 'flex-end' },
  content: { flexGrow: 1, justifyContent: 'flex-end', gap: 14, paddingVertical: 8 },
  tile: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 64,
    height: 64,
    borderRadius: Radius.pill,
  },
  title: { letterSpacing: -0.3 },
  body: { lineHeight: 24 },
});
