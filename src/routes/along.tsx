export { AlongScreen as default } from '../components/route/AlongScreen';
