import { UiGalleryScreen } from '../src/components/gallery/UiGalleryScreen';
import { PositionProvider } from '../src/providers/position';
import '../src/services/runtime/launchServices';
import { show } from './show';

show(
  <PositionProvider>
    <UiGalleryScreen />
  </PositionProvider>,
);
