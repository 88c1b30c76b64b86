import { DarkTheme, DefaultTheme, ThemeProvider } from 'expo-router';
import type { ReactNode } from 'react';
import { I18nProvider } from '../../i18n/provider';
import { AlertHost } from '../../platform/dialogs';
import { useColorScheme } from '../../platform/display';
import { useSeenTouches } from '../../platform/touches';

/** What every screen needs around it, with the app's services or without: colours, words, alerts and touches. */
export function Surroundings({ children }: { children: ReactNode }) {
  useSeenTouches();
  const dark = useColorScheme() === 'dark';
  return (
    <ThemeProvider value={dark ? DarkTheme : DefaultTheme}>
      <I18nProvider>
        {children}
        <AlertHost />
      </I18nProvider>
    </ThemeProvider>
  );
}
