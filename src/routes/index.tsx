/*
 * Renders the home screen for the index route, passing no props.
 */
import { HomeScreen } from '../components/home/HomeScreen';

export default function Index() {
  return <HomeScreen />;
}
