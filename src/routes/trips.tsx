export { TripsScreen as default } from '../components/trips/TripsScreen';
