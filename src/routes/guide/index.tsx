export { GuideScreen as default } from '../../components/guide/GuideScreen';
