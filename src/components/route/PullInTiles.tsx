import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { useScreens } from '../../platform/screens';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { CATEGORY_LABEL, STOP_CATEGORIES } from '../places/placeTexts';
import { CategorySign } from './RowContent';

/** Leads to the places along the route. `back`: how many screens close once one of them is picked. */
export function PullInTiles({ back = 1 }: { back?: number }) {
  const { t } = useT();
  const { push } = useScreens();
  return (
    <ScreenSection title={t('pullInOnTheWay')} plain>
      <View style={styles.tiles}>
        {STOP_CATEGORIES.map(category => (
          <PressableFeedback
            key={category}
            role="button"
            onPress={() => push('/along', { category, back: String(back) })}
            style={styles.tile}
          >
            <CategorySign category={category} size={44} square={category === 'parking'} />
            <TileLabel label={t(CATEGORY_LABEL[category])} />
          </PressableFeedback>
        ))}
      </View>
    </ScreenSection>
  );
}

function TileLabel({ label }: { label: string }) {
  return (
    // A line for each word.
    <T w="medium" size={13} fit={label.split(' ').length} style={styles.label}>
      {label}
    </T>
  );
}

const styles = StyleSheet.create({
  tiles: { flexDirection: 'row', flexWrap: 'wrap', rowGap: 14 },
  label: { textAlign: 'center' },
  tile: { width: '33.33%', alignItems: 'center', gap: 6, paddingHorizontal: 4 },
});
