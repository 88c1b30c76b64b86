export { UpdateScreen as default } from '../../components/updates/UpdateScreen';
