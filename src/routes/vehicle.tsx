export { VehicleScreen as default } from '../components/vehicle/VehicleScreen';
