export { DownloadsScreen as default } from '../../components/map/DownloadsScreen';
