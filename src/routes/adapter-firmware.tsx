export { FirmwareScreen as default } from '../components/vehicle/FirmwareScreen';
