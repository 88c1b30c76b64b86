/*
 * Explains the states of the car's button with a picture of the bottom bar on a small map. The
 * chosen state is the only state held here: the chips set it, and the bar's badge, the explanation
 * and the extra checks are looked up from it. The bar is built from the real bar's items and
 * styles, so changes to those show up here too.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../../i18n/provider';
import type { TextKey } from '../../../i18n/strings';
import { GlassFill } from '../../../theme/glass';
import { type ToneName, usePalette } from '../../../theme/palette';
import { ScreenSection } from '../../../theme/section';
import { BAR_RADIUS, BarItem, bar } from '../../hud/BottomBar';
import { usePanelStyle } from '../../overlay/HudKit';
import type { LinkBadge } from '../../status/navStatus';
import { ChoiceChips, ExplainCard, LessonIntro, NumberedRow } from '../kit/LessonKit';
import { MiniMap } from '../map/LessonMap';

/**
 * Driving is a state of its own here, although it shares its colour and badge with green.
 */
type CarState = 'green' | 'yellow' | 'red' | 'driving';

/**
 * The colour is a name in the palette, resolved at render time; the texts are keys, translated
 * where they are shown.
 */
interface CarLook {
  chip: TextKey;
  color: ToneName;
  badge: LinkBadge;
  means: TextKey;
  you: TextKey;
}

/**
 * The order of the entries is also the order of the chips, which are made from the keys.
 */
const CAR_STATES: Record<CarState, CarLook> = {
  green: { chip: 'carGreen', color: 'ok', badge: 'ok', means: 'carGreenMeans', you: 'carGreenYou' },
  yellow: { chip: 'carYellow', color: 'warn', badge: 'busy', means: 'carYellowMeans', you: 'carYellowYou' },
  red: { chip: 'carRed', color: 'bad', badge: 'bad', means: 'carRedMeans', you: 'carRedYou' },
  driving: { chip: 'carDriving', color: 'ok', badge: 'ok', means: 'carDrivingMeans', you: 'carDrivingYou' },
};

/**
 * The order counts, since the checks are numbered 1 to 4 as they stand.
 */
const CONNECT_CHECKS = ['carCheckPort', 'carCheckIgnition', 'carCheckBluetooth', 'carCheckConnect'] as const;

/**
 * The roads start at -10 and end beyond the 358 by 150 area, so that no loose ends show inside the
 * picture.
 */
const MAP = {
  width: 358,
  height: 150,
  parks: [{ x: 200, y: 10, w: 140, h: 40 }],
  blocks: [{ x: 14, y: 10, w: 70, h: 40 }],
  minor: 'M-10 66H370',
  major: 'M120 -10V160',
};

/** What the light on the car's button says. */
export function LessonCar() {
  const { t } = useT();
  const palette = usePalette();
  // Starts with red, so the list of checks, which only this state has, is there from the
  // beginning.
  const [state, setState] = useState<CarState>('red');
  const { means, you } = CAR_STATES[state];
  // The two columns put the four chips into two lines.
  return (
    <>
      <LessonIntro>{t('carIntro')}</LessonIntro>
      <MiniMap {...MAP}>
        <BarPicture state={state} />
      </MiniMap>
      <ChoiceChips<CarState>
        columns={2}
        value={state}
        onChange={setState}
        options={(Object.keys(CAR_STATES) as CarState[]).map(value => ({
          value,
          label: t(CAR_STATES[value].chip),
          color: palette[CAR_STATES[value].color].c,
        }))}
      />
      <ExplainCard
        rows={[
          { label: t('guideMeans'), text: t(means) },
          { label: t('guideYou'), text: t(you), strong: true },
        ]}
      />
      {state === 'red' ? (
        <ScreenSection title={t('carStaysRed')}>
          {CONNECT_CHECKS.map((check, index) => (
            <NumberedRow key={check} number={index + 1} background={palette.surface} color={palette.text2}>
              {t(check)}
            </NumberedRow>
          ))}
        </ScreenSection>
      ) : null}
    </>
  );
}

/** The home screen's bottom bar. Only the car's button stands out. */
function BarPicture({ state }: { state: CarState }) {
  // Hidden from screen readers and deaf to touches, because it is only a picture; the chips and
  // cards carry its meaning.
  const { t } = useT();
  // Changes the button's label and highlight, the only things that set this picture apart from the
  // green one.
  const isDriving = state === 'driving';
  return (
    <View style={[usePanelStyle(), bar.panel, styles.bar]} aria-hidden>
      <GlassFill radius={BAR_RADIUS} />
      <View style={[bar.action, styles.dim]}>
        <BarItem icon="alt_route" label={t('route')} />
      </View>
      <View style={bar.action}>
        <BarItem
          icon="directions_car"
          label={t(isDriving ? 'driving' : 'vehicle')}
          highlight={isDriving}
          badge={CAR_STATES[state].badge}
        />
      </View>
      <View style={[bar.action, styles.dim]}>
        <BarItem icon="more_horiz" label={t('more')} />
      </View>
    </View>
  );
}

/**
 * The neighbouring items are dimmed to 0.4, which leaves the car's button as the one at full
 * strength.
 */
const styles = StyleSheet.create({
  bar: { position: 'absolute', left: 12, right: 12, bottom: 12, pointerEvents: 'none' },
  dim: { opacity: 0.4 },
});
