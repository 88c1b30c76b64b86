import { MapSetup } from '../components/map/MapSetup';

export default function MapSetupRoute() {
  return <MapSetup />;
}
