import NotFound from './+not-found';

/** The screen kit to look at. Other builds than development ones drop the branch, and with it the gallery. */
export default __DEV__ ? require('../theme/gallery').KitGallery : NotFound;
