export { RecorderScreen as default } from '../../components/trips/RecorderScreen';
