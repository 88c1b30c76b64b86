export { UiGalleryScreen as default } from '../../components/gallery/UiGalleryScreen';
