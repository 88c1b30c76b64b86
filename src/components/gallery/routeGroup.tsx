/*
 * Shows the route banner for the sample routes, then the cards around a route: a dropped pin, a
 * held route and the confirmation after saving a place. The sample routes carry no destination, so
 * SampleBanner adds one, named in the current language, before the banner gets them. The camera
 * group draws its route through the same wrapper.
 */
import { HeldRouteCard } from '../hud/HeldRouteCard';
import { PinCard } from '../hud/PinCard';
import { RouteBanner, type RouteBannerProps } from '../hud/RouteBanner';
import { SaveConfirmation } from '../hud/UndoStrip';
import { useBilingual } from './bilingual';
import { Group, type GroupProps, Item, nothing } from './GalleryKit';
import { DESTINATION, ON_ROUTE, ROUTE_SAMPLES, type SampleRoute } from './gallerySamples';

/**
 * About 1.1 km north and 0.7 km east of the trusted sample at 50.45, 30.52, so the pin and the car
 * don't coincide.
 */
const PIN = { lat: 50.46, lon: 30.53 };

export function Routes({ samples }: GroupProps) {
  const say = useBilingual();
  const { trusted, manual } = samples;
  // The four held cards share these handlers and vary only in trusted, mayPlace and manual.
  const held = { onPlace: nothing, onCancel: nothing, onConfirm: nothing };
  return (
    <Group caption={['Route', 'Маршрут']}>
      {ROUTE_SAMPLES.map(({ caption, ...sample }) => (
        <Item key={caption[0]} caption={caption}>
          <SampleBanner {...sample} onToggleVoice={nothing} />
        </Item>
      ))}
      <Item caption={['voice off in Settings', 'голос вимкнено в налаштуваннях']}>
        <SampleBanner route={ON_ROUTE} />
      </Item>
      <Item caption={['dropped pin, standing / moving', 'обрана точка, авто стоїть / рухається']}>
        <PinCard pin={PIN} position={trusted} onPlace={nothing} onRoute={nothing} onClose={nothing} />
        <PinCard pin={PIN} position={null} onRoute={nothing} onClose={nothing} />
      </Item>
      <Item caption={['route held without an adapter', 'маршрут без адаптера']}>
        <HeldRouteCard trusted={false} mayPlace {...held} />
        <HeldRouteCard trusted={false} mayPlace={false} {...held} />
        <HeldRouteCard manual={manual} trusted={false} mayPlace {...held} />
        <HeldRouteCard trusted mayPlace {...held} />
      </Item>
      <Item caption={['saved place', 'збережене місце']}>
        <SaveConfirmation kind="home" replaced={say(['Khreshchatyk 22', 'Хрещатик, 22'])} onUndo={nothing} />
        <SaveConfirmation kind="favorite" onUndo={nothing} />
        <SaveConfirmation kind={null} onUndo={nothing} />
      </Item>
    </Group>
  );
}

interface SampleBannerProps extends Pick<RouteBannerProps, 'onToggleVoice' | 'offPhone'> {
  route: SampleRoute;
  muted?: boolean;
}

/**
 * Samples that don't set muted get false. An onToggleVoice that isn't given stays absent in the
 * banner too, which is all that sets the sample with voice off in Settings apart from the plain
 * on-route one.
 */
export function SampleBanner({ route, muted = false, ...props }: SampleBannerProps) {
  const say = useBilingual();
  const destination = { ...DESTINATION, name: say(['Boryspil', 'Бориспіль']) };
  return <RouteBanner route={{ ...route, destination }} muted={muted} onStop={nothing} {...props} />;
}
