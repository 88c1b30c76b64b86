/*
 * Wraps the developer screen in developersOnly once, as the module loads.
 */
import { DeveloperScreen } from '../../components/developer/DeveloperScreen';
import { developersOnly } from '../../components/developer/developersOnly';

export default developersOnly(DeveloperScreen);
