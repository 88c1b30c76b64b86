export { MapSetup as default } from '../components/map/MapSetup';
