/*
 * Draws the status row, speed limits, camera cards and trust alerts in their different states. A
 * sample's trust and adapter go through samplePosition and then navStatusFrom, so the gallery
 * shows a derived status and not a copy kept by hand. The hook useNavOf reads the language and
 * palette once per component and returns a plain function, which may be called inside a loop where
 * a hook may not.
 */
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import { usePalette } from '../../theme/palette';
import { CameraCard } from '../hud/CameraCard';
import { ManualChip } from '../hud/PlacingCards';
import { RegionPromptCard } from '../hud/RegionPrompt';
import { StatusRow } from '../hud/StatusRow';
import { OutageCard, SinceTrustedStrip, TrustAlertCard } from '../hud/TrustCards';
import { trustAlertText } from '../hud/trustTexts';
import { HudChip } from '../overlay/HudKit';
import { navStatusFrom } from '../status/navStatus';
import { type Bilingual, useBilingual } from './bilingual';
import { Group, type GroupProps, Item, nothing } from './GalleryKit';
import {
  CAMERA_SAMPLES,
  type DatedSamples,
  NAV_SAMPLES,
  type NavSample,
  PLANNING,
  SLOW_DOWN,
  SPEED_SAMPLES,
  samplePosition,
  WIFI_FIX,
} from './gallerySamples';
import { SampleBanner } from './routeGroup';

/**
 * Without "as const" both values would widen to string and no longer fit the types of trust and
 * adapter.
 */
const SPOOFED = { trust: 'UNTRUSTED', adapter: 'off' } as const;

/** Gives a sample's status in the current language and colours. */
function useNavOf({ nowMs }: DatedSamples) {
  const { t } = useT();
  const palette = usePalette();
  // A sample without trust passes null as the position, and its position changes are then ignored.
  // Otherwise the position is stamped with nowMs, the moment at which the page opened, and not
  // with the time of the render.
  return ({ trust, adapter, position }: Omit<NavSample, 'caption'>) =>
    navStatusFrom(trust ? samplePosition(trust, nowMs, position) : null, adapter, false, palette, t);
}

export function StatusPills({ samples }: GroupProps) {
  // Called once, above the loop, to keep the order of hooks fixed; the function it returns then
  // runs for each sample.
  const navOf = useNavOf(samples);
  return (
    <Group caption={['Status pill', 'Індикатор стану']}>
      {NAV_SAMPLES.map(sample => {
        const nav = navOf(sample);
        const speedMps = nav.position?.speedMps;
        // Converts metres per second to km/h: the default 13 gives 46.8, rounded to 47. An unknown
        // speed has to stay undefined, as the arithmetic would turn it into NaN.
        const speedKph = speedMps === undefined ? undefined : Math.round(speedMps * 3.6);
        return (
          <Item key={sample.caption[0]} caption={sample.caption}>
            <StatusRow
              nav={nav}
              speed={{ speedKph, over: false }}
              expandable
              expanded={false}
              onToggle={nothing}
            />
          </Item>
        );
      })}
    </Group>
  );
}

export function SpeedLimits({ samples }: GroupProps) {
  // One spoofed status serves all the rows, so they differ only in the speed reading.
  const nav = useNavOf(samples)(SPOOFED);
  return (
    <Group caption={['Speed limit', 'Обмеження швидкості']}>
      {SPEED_SAMPLES.map(({ caption, speed }) => (
        <Item key={caption[0]} caption={caption}>
          <StatusRow nav={nav} speed={speed} expandable expanded={false} onToggle={nothing} />
        </Item>
      ))}
    </Group>
  );
}

export function Cameras() {
  // The last item sets the card below a banner that is still planning. It uses the same warning as
  // the list, so the two can be compared.
  return (
    <Group caption={['Speed cameras', 'Камери']}>
      {CAMERA_SAMPLES.map(({ caption, camera }) => (
        <Item key={caption[0]} caption={caption}>
          <CameraCard camera={camera} />
        </Item>
      ))}
      <Item caption={['slow down, under a route', 'зменште швидкість, під маршрутом']}>
        <SampleBanner route={PLANNING} onToggleVoice={nothing} />
        <CameraCard camera={SLOW_DOWN} />
      </Item>
    </Group>
  );
}

/**
 * Each state gives one alert below, and of these only UNTRUSTED gets the ghost. The state is also
 * the React key, so none may appear twice.
 */
const ALERTS: TrustState[] = ['UNTRUSTED', 'NO_FIX', 'REACQUIRING'];

/** What explains the status, and what comes and goes below it. */
export function UnderThePill({ samples }: GroupProps) {
  const { t } = useT();
  const palette = usePalette();
  // One manual sample feeds both chips below, which differ only in onPlace: the second leaves it
  // out.
  const { sinceTrusted, outages, manual } = samples;
  return (
    <Group caption={['Under the pill', 'Під індикатором стану']}>
      <Item caption={['since trusted, driven', 'від останньої надійної позиції, у дорозі']}>
        <SinceTrustedStrip position={sinceTrusted} />
      </Item>
      {ALERTS.map(trust => (
        <Item key={trust} caption={[`trust alert ${trust}`, `попередження про GPS ${trust}`]}>
          <TrustAlert samples={samples} of={{ trust, adapter: 'off' }} hasGhost={trust === 'UNTRUSTED'} />
        </Item>
      ))}
      <Item caption={['trust alert, Wi-Fi fix', 'попередження: позиція за Wi-Fi']}>
        <TrustAlert samples={samples} of={WIFI_FIX} />
      </Item>
      <Item caption={['spoof, showing the claim', 'підміна: позиція за GPS']}>
        <TrustAlert samples={samples} of={SPOOFED} hasGhost showingGhost />
      </Item>
      <Item caption={['simulated outage', 'імітація втрати GPS']}>
        {outages.map(outage => (
          <OutageCard key={outage.startedAt} outage={outage} onRestore={nothing} />
        ))}
      </Item>
      <Item caption={['chips', 'позначки стану']}>
        <HudChip icon="location_on" label={t('placeOffer')} color={palette.text} onPress={nothing} />
        <HudChip icon="bluetooth" label={t('obdFindingProtocol')} color={palette.warn.c} />
        <HudChip icon="gps_off" label={t('cutGps')} color={palette.text} onPress={nothing} />
        <ManualChip manual={manual} onPlace={nothing} onForget={nothing} />
        <ManualChip manual={manual} onForget={nothing} />
      </Item>
      <RegionPrompts />
    </Group>
  );
}

interface TrustAlertProps extends GroupProps {
  /**
   * Without the caption in the type, a bare trust and adapter fit here as well as a whole sample
   * such as WIFI_FIX.
   */
  of: Omit<NavSample, 'caption'>;
  hasGhost?: boolean;
  /**
   * Passed on as it is and doesn't bring the ghost with it, so the sample that shows the claim
   * sets hasGhost too.
   */
  showingGhost?: boolean;
}

function TrustAlert({ samples, of, hasGhost = false, showingGhost = false }: TrustAlertProps) {
  const { t } = useT();
  const nav = useNavOf(samples)(of);
  // The status may have no alert text, and the fallback then still gives the card a string. The
  // ghost stays undefined unless the caller asks for it.
  return (
    <TrustAlertCard
      nav={nav}
      text={trustAlertText(nav, t) ?? ''}
      ghost={hasGhost ? samples.ghost : undefined}
      showingGhost={showingGhost}
      onToggleGhost={nothing}
    />
  );
}

function RegionPrompts() {
  const { t } = useT();
  const say = useBilingual();
  // Puts a region's name into the title's template. The name and the template are both chosen by
  // the current language, so they match.
  const outside = (region: Bilingual) => fill(t('regionOutsideTitle'), { region: say(region) });
  // Two prompts share this title and differ in the body and the action.
  const kyiv = outside(['Kyiv', 'Київ']);
  // The no-break space keeps the number and its unit on one line.
  const size = say(['61\u00a0MB', '61\u00a0МБ']);
  return (
    <Item caption={['region prompt', 'вибір регіону']}>
      <RegionPromptCard
        title={outside(['Kyiv Oblast', 'Київська область'])}
        body={fill(t('regionSwitchBody'), { region: say(['Zhytomyr Oblast', 'Житомирська область']) })}
        action={{ label: t('regionSwitch'), onPress: nothing }}
        onDismiss={nothing}
      />
      <RegionPromptCard
        title={kyiv}
        body={fill(t('regionDownloadBody'), {
          region: say(['Chernihiv Oblast', 'Чернігівська область']),
          size,
        })}
        action={{ label: t('download'), onPress: nothing }}
        onDismiss={nothing}
      />
      <RegionPromptCard
        title={kyiv}
        body={t('regionUnknownBody')}
        action={{ label: t('downloads'), onPress: nothing }}
        onDismiss={nothing}
      />
    </Item>
  );
}
