import { KitGallery } from '../src/theme/gallery';
import { show } from './show';

show(<KitGallery />);
