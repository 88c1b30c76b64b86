import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { formatDistance, formatMb } from '../i18n/format';
import type { LanguagePreference } from '../i18n/language';
import { I18nProvider, useT } from '../i18n/provider';
import { fill } from '../i18n/strings';
import { setColorScheme, useFonts } from '../platform/display';
import { ICON_NAMES, type IconName } from '../platform/icon';
import { useScreens } from '../platform/screens';
import { BlurScope, BlurTarget, GlassFill } from './blur';
import { IconButton, ScreenAction, ScreenLink, Segmented } from './buttons';
import { FontFiles } from './fontFiles';
import { MAP_MAX_FONT_SCALE } from './fontScale';
import { Icon } from './icon';
import { PanelMaxWidth, Radius } from './measures';
import { ScreenContent } from './page';
import { Colors, type Scheme, type ToneName, usePalette } from './palette';
import { PressableFeedback } from './pressable';
import { ScreenCard, ScreenNote, ScreenRow, ScreenSection, SectionLabel, StatusDot } from './section';
import { CycleRow, SwitchRow } from './settingRows';
import { LevelSlider } from './slider';
import { FontScaleLimit, T } from './text';

/** Every piece of the kit on one page, in the words of the real screens. */
export function KitGallery() {
  const [loaded] = useFonts(FontFiles);
  return <I18nProvider>{loaded && <Kit />}</I18nProvider>;
}

function Kit() {
  const { t } = useT();
  return (
    <ScreenContent title={t('settings')}>
      <Choices />
      <VoiceVolume />
      <SettingRows />
      <CarRows />
      <Regions />
      <Actions />
      <Glass />
      <Tones />
      <Icons />
    </ScreenContent>
  );
}

function Choices() {
  const { t, preference, setPreference } = useT();
  const [appearance, setAppearance] = useState<'system' | Scheme>('system');
  return (
    <>
      <ScreenSection title={t('language')} plain>
        <Segmented<LanguagePreference>
          value={preference}
          onChange={setPreference}
          options={[
            { value: 'system', label: t('systemLanguage') },
            { value: 'en', label: t('englishLanguage') },
            { value: 'uk', label: t('ukrainianLanguage') },
          ]}
        />
      </ScreenSection>
      <ScreenSection title={t('appearance')} plain>
        <Segmented
          value={appearance}
          onChange={next => {
            setAppearance(next);
            setColorScheme(next === 'system' ? null : next);
          }}
          options={[
            { value: 'system', label: t('systemLanguage') },
            { value: 'light', label: t('lightAppearance') },
            { value: 'dark', label: t('darkAppearance') },
          ]}
        />
      </ScreenSection>
    </>
  );
}

function VoiceVolume() {
  const { t } = useT();
  const [level, setLevel] = useState(8);
  return (
    <View style={styles.group}>
      <SectionLabel>{t('routeVoice')}</SectionLabel>
      <ScreenCard>
        <ScreenRow labelKey="voiceVolumeLevel" value={level ? `${level * 10}%` : t('voiceVolumeOff')} />
        <LevelSlider
          value={level}
          min={0}
          max={10}
          step={1}
          label={t('voiceVolume')}
          onValueChange={setLevel}
          onRelease={() => {}}
        />
        <ScreenNote>{t(level ? 'voiceVolumeNote' : 'voiceVolumeOffNote')}</ScreenNote>
      </ScreenCard>
    </View>
  );
}

function SettingRows() {
  const { t } = useT();
  const [chime, setChime] = useState(true);
  const [cameras, setCameras] = useState(false);
  const [margin, setMargin] = useState(15);
  return (
    <ScreenSection title={t('speedSection')} plain>
      <SwitchRow label={t('speedLimitSetting')} value={chime} onValueChange={setChime} />
      <SwitchRow label={t('cameraSetting')} value={cameras} onValueChange={setCameras} />
      <CycleRow
        labelKey="speedMarginSetting"
        value={margin}
        options={[10, 15, 20]}
        format={kph => fill(t('speedMarginOption'), { n: kph })}
        onChange={setMargin}
      />
    </ScreenSection>
  );
}

function CarRows() {
  const { t } = useT();
  const { ok, bad } = usePalette();
  return (
    <ScreenSection title={t('vehicle')}>
      <ScreenRow labelKey="carState" value={t('carRunning')} valueColor={ok.c} />
      <ScreenRow labelKey="carSpeed" value={`43 ${t('speed')}`} />
      <ScreenRow labelKey="turnsFrom" value={t('turnsFromPhone')} />
      <ScreenRow labelKey="lastError" value={t('adapterSilent')} valueColor={bad.c} />
    </ScreenSection>
  );
}

function Regions() {
  const { t } = useT();
  const { ok, text2 } = usePalette();
  const detail = (bytes: number, state: string) => `${formatMb(bytes)} · ${state}`;
  return (
    <ScreenSection title={t('mapRegions')}>
      <ListRow
        title={t('mapsKyiv')}
        detail={detail(61_300_000, t('activeMap'))}
        detailColor={ok.c}
        end={<IconButton icon="delete" label={t('delete')} danger onPress={() => {}} />}
      />
      <ListRow
        title={t('mapsLviv')}
        detail={detail(48_700_000, t('downloaded'))}
        detailColor={text2}
        end={<IconButton icon="sync" label={t('update')} filled onPress={() => {}} />}
      />
      <ListRow
        title={t('mapsUkraine')}
        detail={formatMb(1_234_000_000)}
        detailColor={text2}
        end={<IconButton icon="download" label={t('download')} onPress={() => {}} />}
      />
    </ScreenSection>
  );
}

function ListRow(props: { title: string; detail: string; detailColor: string; end: ReactNode }) {
  return (
    <PressableFeedback look="row" onPress={() => {}} style={styles.listRow}>
      <View style={styles.listText}>
        <T w="medium">{props.title}</T>
        <T size={13} color={props.detailColor}>
          {props.detail}
        </T>
      </View>
      {props.end}
    </PressableFeedback>
  );
}

function Actions() {
  const { t } = useT();
  const { push } = useScreens();
  return (
    <View style={styles.group}>
      <ScreenAction labelKey="startGuidance" icon="navigation" onPress={() => {}} />
      <ScreenAction labelKey="addAsStop" icon="add" secondary onPress={() => {}} />
      <View style={styles.inRow}>
        <ScreenAction
          labelKey="placeHome"
          icon="home"
          secondary
          compact
          style={styles.share}
          onPress={() => {}}
        />
        <ScreenAction
          labelKey="placeWork"
          icon="work"
          secondary
          compact
          style={styles.share}
          onPress={() => {}}
        />
        <ScreenAction
          labelKey="savePlace"
          icon="star_border"
          secondary
          compact
          style={styles.share}
          onPress={() => {}}
        />
      </View>
      <ScreenAction labelKey="appUpdateDownloadInstall" icon="download" disabled onPress={() => {}} />
      {/* The header's buttons depend on the depth. */}
      <ScreenLink label={t('chooseAnotherCity')} onPress={() => push('/dev-kit')} />
    </View>
  );
}

/** Panels over something with edges, as over a map. */
function Glass() {
  const { t, language } = useT();
  const { shadow, warn } = usePalette();
  return (
    <FontScaleLimit max={MAP_MAX_FONT_SCALE}>
      <BlurScope>
        <View style={styles.map}>
          <BlurTarget>
            {STRIPES.map(({ key, ...stripe }) => (
              <View key={key} style={[styles.stripe, stripe]} />
            ))}
          </BlurTarget>
          <View style={[styles.panel, { boxShadow: shadow, borderRadius: Radius.rL }]}>
            <GlassFill radius={Radius.rL} />
            <Icon name="gps_off" color={warn.c} />
            <View style={styles.listText}>
              <T w="semibold">{t('sNoFix')}</T>
              <T size={13}>
                {fill(t('sinceTrustedBack'), {
                  age: fill(t('ageMinutes'), { m: 4 }),
                  d: formatDistance(2300, language),
                })}
              </T>
            </View>
          </View>
          <View style={styles.inRow}>
            {(['light', 'dark'] as const).map(scheme => (
              <View
                key={scheme}
                style={[styles.panel, styles.share, { boxShadow: shadow, borderRadius: Radius.pill }]}
              >
                <GlassFill radius={Radius.pill} scheme={scheme} />
                <T w="medium" size={14} fit color={Colors[scheme].text}>
                  {t('followHeading')}
                </T>
              </View>
            ))}
          </View>
        </View>
      </BlurScope>
    </FontScaleLimit>
  );
}

function Tones() {
  const { t } = useT();
  const palette = usePalette();
  const tones: [ToneName, IconName, string][] = [
    ['ok', 'satellite_alt', t('gpsOk')],
    ['warn', 'sync', t('reacquiring')],
    ['bad', 'gpp_maybe', t('untrusted')],
    ['idle', 'gps_off', t('noFix')],
  ];
  return (
    <ScreenSection>
      {tones.map(([name, icon, label]) => {
        const { c, a, fg } = palette[name];
        return (
          <View key={name} style={[styles.listRow, styles.wrap]}>
            <StatusDot color={c} />
            <View style={[styles.badge, { backgroundColor: a }]}>
              <Icon name={icon} size={16} color={c} />
              <T w="semibold" size={12} color={c}>
                {label}
              </T>
            </View>
            <View style={[styles.badge, { backgroundColor: c }]}>
              <T w="semibold" size={12} color={fg}>
                {label}
              </T>
            </View>
          </View>
        );
      })}
    </ScreenSection>
  );
}

function Icons() {
  const { text } = usePalette();
  return (
    <ScreenCard style={styles.icons}>
      {ICON_NAMES.map(name => (
        <Icon key={name} name={name} color={text} />
      ))}
    </ScreenCard>
  );
}

const STRIPES = ['#7DB36F', '#E6C36A', '#6FA3D8', '#D98C7A', '#B9B2A3'].map((backgroundColor, i) => ({
  key: backgroundColor,
  backgroundColor,
  left: `${i * 20}%` as const,
}));

const styles = StyleSheet.create({
  group: { gap: 8 },
  inRow: { flexDirection: 'row', gap: 8 },
  share: { flex: 1 },
  listRow: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 56, paddingVertical: 10 },
  wrap: { flexWrap: 'wrap', alignContent: 'center' },
  listText: { flex: 1, gap: 2 },
  map: { gap: 12, padding: 14, maxWidth: PanelMaxWidth },
  stripe: { position: 'absolute', top: 0, bottom: 0, width: '20%' },
  panel: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 12, padding: 14 },
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    paddingVertical: 4,
    paddingHorizontal: 10,
    borderRadius: Radius.pill,
  },
  icons: { flexDirection: 'row', flexWrap: 'wrap', gap: 14 },
});
