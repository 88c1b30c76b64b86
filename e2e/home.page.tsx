// The home screen with the app's own services, for measuring: unlike the app's files, a page's keep all names.
import { HomeScreen } from '../src/components/home/HomeScreen';
import { MapSetup } from '../src/components/map/MapSetup';
import { PositionProvider } from '../src/providers/position';
import '../src/services/runtime/launchServices';
import { showScreens } from './show';

const Home = () => (
  <PositionProvider>
    <HomeScreen />
  </PositionProvider>
);
showScreens({ index: Home, 'map-setup': MapSetup });
