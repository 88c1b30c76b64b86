export { RouteScreen as default } from '../components/route/RouteScreen';
