export { OnboardingScreen as default } from '../components/setup/OnboardingScreen';
