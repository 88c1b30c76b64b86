// The router asks this on a phone. A browser hands links to the search as `public/manifest.webmanifest` tells it.
export { redirectSystemPath } from '../nav/search/geoUri';
