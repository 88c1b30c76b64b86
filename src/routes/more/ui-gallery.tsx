/*
 * Wraps the gallery screen in developersOnly once, as the module loads.
 */
import { developersOnly } from '../../components/developer/developersOnly';
import { UiGalleryScreen } from '../../components/gallery/UiGalleryScreen';

export default developersOnly(UiGalleryScreen);
