import { memo, type ReactElement, type ReactNode, type Ref } from 'react';
import { FlatList, ScrollView, type ScrollViewProps, StyleSheet, View } from 'react-native';
import { useT } from '../i18n/provider';
import { useInsets } from '../platform/display';
import { useScreens } from '../platform/screens';
import { RoundButton } from './buttons';
import { usePalette } from './palette';
import { T } from './text';
import { PageMaxWidth } from './tokens';

const SIDE = 16;
const GAP = 18;
/** How much of a long list is drawn: the visible part, and as much again on both sides. */
const WINDOWS_DRAWN = 3;
/** Fill a phone; the page opens with these alone. */
const FIRST_ROWS = 5;

/** Any number of rows below a page's other content. Only those near the window are drawn. */
export interface PageRows<Item> {
  items: readonly Item[];
  keyOf(item: Item): string;
  draw(item: Item): ReactElement;
  /** Below the last row. */
  end?: ReactNode;
}

export interface ScreenContentProps<Item> {
  /** Gives the page a header of its own that stays above the scrolling content. */
  title?: string;
  scrollEnabled?: boolean;
  /** Keeps a page without a title clear of the status bar and the display's edges. */
  fullScreen?: boolean;
  scrollRef?: Ref<ScrollView>;
  rows?: PageRows<Item>;
  children?: ReactNode;
}

/** The frame of every page outside the map: a centred column that scrolls. */
export function ScreenContent<Item = never>({
  title,
  scrollEnabled = true,
  fullScreen,
  scrollRef,
  rows,
  children,
}: ScreenContentProps<Item>) {
  const { sheetBg } = usePalette();
  const insets = useInsets();
  const backgroundColor = title ? undefined : sheetBg;
  const scrolling: ScrollViewProps = {
    scrollEnabled,
    keyboardShouldPersistTaps: 'handled',
    contentInsetAdjustmentBehavior: title || fullScreen ? 'never' : 'automatic',
    style: [styles.fill, { backgroundColor }],
  };
  const column = [styles.column, { paddingTop: title ? 14 : 16, paddingBottom: 40 + insets.bottom }];
  const scroll = rows ? (
    <FlatList
      {...scrolling}
      contentContainerStyle={column}
      data={rows.items}
      keyExtractor={rows.keyOf}
      renderItem={({ item }) => <View style={styles.below}>{rows.draw(item)}</View>}
      initialNumToRender={FIRST_ROWS}
      windowSize={WINDOWS_DRAWN}
      ListHeaderComponent={<View style={styles.content}>{children}</View>}
      ListFooterComponent={<View style={[styles.content, styles.below]}>{rows.end}</View>}
    />
  ) : (
    <ScrollView ref={scrollRef} {...scrolling}>
      <View style={[column, styles.content]}>{children}</View>
    </ScrollView>
  );
  if (!title && !fullScreen) return scroll;

  const { top: paddingTop, left: paddingLeft, right: paddingRight } = insets;
  return (
    <View style={[styles.fill, { backgroundColor: sheetBg, paddingTop, paddingLeft, paddingRight }]}>
      {title ? (
        <View style={[styles.column, styles.header]}>
          <PageHeader title={title} />
        </View>
      ) : null}
      {scroll}
    </View>
  );
}

/**
 * The title with the ways out: one screen back, and from deeper down back to the first. Fitting the title into its
 * line takes long, so it isn't done anew for every change on the page.
 */
export const PageHeader = memo(function PageHeader({ title }: { title: string }) {
  const palette = usePalette();
  const { t } = useT();
  const { place, back, dismissAll } = useScreens();
  return (
    <View style={[styles.headerRow, { backgroundColor: palette.sheetBg }]}>
      {place > 0 && <RoundButton icon="arrow_back" label={t('back')} onPress={back} />}
      <View style={styles.fill}>
        <T w="semibold" size={24} fit style={styles.title} role="heading">
          {title}
        </T>
      </View>
      {place > 1 && <RoundButton icon="close" label={t('close')} onPress={dismissAll} />}
    </View>
  );
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  column: { width: '100%', maxWidth: PageMaxWidth, alignSelf: 'center', paddingHorizontal: SIDE },
  content: { gap: GAP },
  below: { paddingTop: GAP },
  header: { paddingTop: 8 },
  headerRow: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    marginHorizontal: -SIDE,
    paddingHorizontal: SIDE,
    paddingTop: 6,
    paddingBottom: 12,
  },
  title: { letterSpacing: -0.24 },
});
