export { PlaceScreen as default } from '../components/route/PlaceScreen';
