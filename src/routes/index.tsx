import { RegionMap } from '../components/map/RegionMap';

export default function Index() {
  return <RegionMap />;
}
