export { NavigatorsScreen as default } from '../../components/sharing/NavigatorsScreen';
