import { StyleSheet, View } from 'react-native';
import { useT } from '../../i18n/provider';
import { useColorScheme } from '../../platform/display';
import { useHasScreens, useScreens } from '../../platform/screens';
import { useRecorderSnapshot, useShareSnapshot } from '../../providers/runtime';
import { useDeveloperTools } from '../../providers/useDeveloperTools';
import { useMapPacks } from '../../services/offline-map/offlineMaps';
import { useUpdateBadges, useUpdateCenter } from '../../services/updates/updateCenter';
import { Icon } from '../../theme/icon';
import { ScreenContent } from '../../theme/page';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { useLessonsDone } from '../guide/lessonProgress';
import { type MenuRow, menuRows } from './menuRows';

/** Every page outside the map, with how things stand there. */
export function MoreScreen() {
  const { t, language } = useT();
  const { installed, download } = useMapPacks();
  const { found, checkError } = useUpdateCenter();
  const facts = {
    lessonsDone: useLessonsDone(),
    activeMap: installed.active,
    mapDownload: download,
    badges: useUpdateBadges(),
    found,
    checkError,
    share: useShareSnapshot(),
    language,
    isDark: useColorScheme() === 'dark',
    recorder: useRecorderSnapshot(),
    hasDeveloperTools: useDeveloperTools(),
  };
  const hasScreen = useHasScreens();
  const groups = menuRows(facts, t).map(rows => rows.filter(({ path }) => hasScreen(path)));
  return (
    <ScreenContent title={t('more')}>
      {groups
        .filter(rows => rows.length > 0)
        .map(rows => (
          <ScreenSection key={rows[0].path}>
            {rows.map(row => (
              <PageRow key={row.path} {...row} />
            ))}
          </ScreenSection>
        ))}
    </ScreenContent>
  );
}

/** A label with a long word shrinks, so that no word is broken. */
const LABEL_LINES = 3;

function PageRow({ path, icon, label, state, tone, badge }: MenuRow) {
  const { t } = useT();
  const { push } = useScreens();
  const palette = usePalette();
  const { accent, accentA, text2, bad, groupBg } = palette;
  const stateColor = tone === 'accent' ? accent : tone ? palette[tone].c : text2;
  return (
    <PressableFeedback look="row" role="button" onPress={() => push(path)} style={styles.row}>
      <View style={[styles.tile, { backgroundColor: accentA }]}>
        <Icon name={icon} size={22} color={accent} />
        {badge && <View style={[styles.badge, { backgroundColor: bad.c, borderColor: groupBg }]} />}
      </View>
      <View style={styles.texts}>
        <T w="medium" size={16} fit={LABEL_LINES}>
          {t(label)}
        </T>
        <T size={13} color={stateColor}>
          {state}
        </T>
      </View>
      <Icon name="chevron_right" size={20} color={text2} />
    </PressableFeedback>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 14, minHeight: 64, paddingVertical: 10 },
  tile: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 40,
    height: 40,
    borderRadius: Radius.r,
  },
  badge: { position: 'absolute', top: -3, right: -3, width: 12, height: 12, borderRadius: 6, borderWidth: 2 },
  texts: { flex: 1, gap: 2 },
});
