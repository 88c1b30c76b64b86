// The screens of settings and trips over the app's own services.
import './settingsPhone';

import { router } from 'expo-router';
import { View } from 'react-native';
import { DeveloperScreen } from '../src/components/developer/DeveloperScreen';
import { developersOnly } from '../src/components/developer/developersOnly';
import { DebugTerminalScreen } from '../src/components/developer/terminal/DebugTerminalScreen';
import { MoreScreen } from '../src/components/more/MoreScreen';
import { SettingsScreen } from '../src/components/settings/SettingsScreen';
import { OnboardingScreen } from '../src/components/setup/OnboardingScreen';
import { NavigatorsScreen } from '../src/components/sharing/NavigatorsScreen';
import { RecorderScreen } from '../src/components/trips/RecorderScreen';
import { TripsScreen } from '../src/components/trips/TripsScreen';
import { UpdateScreen } from '../src/components/updates/UpdateScreen';
import { fake as device } from '../src/platform/device.memory';
import { PositionProvider } from '../src/providers/position';
import { getRuntime } from '../src/services/runtime/appRuntime';
import { provideServices } from '../src/services/runtime/buildRuntime';
import { showScreens } from './show';

declare global {
  var settingsPage: { getRuntime: typeof getRuntime; device: typeof device; router: typeof router };
}

globalThis.settingsPage = { getRuntime, device, router };
provideServices();
getRuntime();
showScreens({
  index: View,
  'more/index': MoreScreen,
  'more/settings': SettingsScreen,
  'more/recorder': RecorderScreen,
  'more/developer': developersOnly(DeveloperScreen),
  'debug-terminal': developersOnly(DebugTerminalScreen),
  'more/update': UpdateScreen,
  'more/navigators': NavigatorsScreen,
  trips: TripsScreen,
  onboarding: () => (
    <PositionProvider>
      <OnboardingScreen />
    </PositionProvider>
  ),
});
