import { Stack } from 'expo-router';
import type { ComponentProps } from 'react';
import { View } from 'react-native';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { useLastingFirstScreen, useScreens } from '../../platform/screens';
import { RoundButton } from '../../theme/buttons';
import { usePalette } from '../../theme/palette';
import { setSheetClosing } from '../../theme/sheetClosing';
import { Font } from '../../theme/tokens';

type ScreenOptions = Exclude<
  ComponentProps<typeof Stack>['screenOptions'],
  undefined | ((...args: never) => unknown)
>;

const MAP = 'index';
/** Questions that the app needs answered: they cover the screen, and no swipe leads past them. */
const MODALS = ['onboarding', 'map-setup', 'adapter-firmware'];
/** Tools with a plain header in place of the app's own. */
const TITLES: Record<string, TextKey> = { 'debug-terminal': 'elmTerminal', trips: 'trips' };

/** The screens over the map. Those not named here are sheets, which come in from the right. */
export function AppStack() {
  const { sheetBg, bg } = usePalette();
  const { t } = useT();
  useLastingFirstScreen();

  function optionsOf(name: string): ScreenOptions {
    if (name in TITLES) {
      const header = {
        headerTransparent: false,
        headerLeft: BackButton,
        headerTitleStyle: { fontFamily: Font.semibold },
      };
      return { ...header, headerShown: true, title: t(TITLES[name]) };
    }
    if (MODALS.includes(name))
      return {
        presentation: 'fullScreenModal',
        gestureEnabled: false,
        contentStyle: { backgroundColor: bg },
      };
    return name === MAP ? {} : { animation: 'slide_from_right' };
  }

  return (
    <Stack
      screenOptions={({ route }) => ({
        headerShown: false,
        contentStyle: { backgroundColor: sheetBg },
        ...optionsOf(route.name),
      })}
      screenListeners={({ route }) => (isSheet(route.name) ? SHEET_LISTENERS : {})}
    />
  );
}

/** The header's own would read out the path of the screen below. */
function BackButton() {
  const { t } = useT();
  const { back } = useScreens();
  return (
    <View style={{ marginHorizontal: 12 }}>
      <RoundButton icon="arrow_back" label={t('back')} onPress={back} />
    </View>
  );
}

const isSheet = (name: string) => name !== MAP && !MODALS.includes(name) && !(name in TITLES);

const SHEET_LISTENERS = {
  transitionStart: ({ data }: { data: { closing: boolean } }) => setSheetClosing(data.closing),
  transitionEnd: () => setSheetClosing(false),
  gestureCancel: () => setSheetClosing(false),
};
