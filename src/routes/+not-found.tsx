// Old and mistyped addresses.
export { BackToMap as default } from '../components/screens/BackToMap';
