/*
 * Offers two practice maps for telling the app where the car is: on one the user begins with a pin
 * or a button, on the other with a yes or no question. Both hand the placing itself to PlacingMap
 * and keep its phase in their own state, so the cards around the map can follow it from idle
 * through position to done. Starting over raises a counter in the key of the practice component,
 * which mounts it afresh and so clears the answer, the pin and the phase together. The scenery
 * comes from constants whose blocks and street paths have to match.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Circle, G, Path, Rect, Text as SvgText } from 'react-native-svg';
import { formatDistance } from '../../../i18n/measures';
import { useT } from '../../../i18n/provider';
import { fill } from '../../../i18n/strings';
import { usePalette } from '../../../theme/palette';
import { PressableFeedback } from '../../../theme/pressable';
import { ScreenCard } from '../../../theme/section';
import { T } from '../../../theme/text';
import { Font } from '../../../theme/tokens';
import { PoseQuestionCard } from '../../hud/PlacingCards';
import { Appear } from '../../overlay/Appear';
import { CardActions, CardButton, CardLine, HudCard, HudChip, useAccentTone } from '../../overlay/HudKit';
import { ExplainCard, LessonIntro, OkPanel, PulseRing, StepsCard } from '../kit/LessonKit';
import { LessonTabs } from '../kit/LessonTabs';
import type { Point, Rectangle } from '../map/drawing';
import { PinDot } from '../map/glyphs';
import { Ground, Streets } from '../map/LessonMap';
import { MapChip } from '../map/MapMocks';
import { MapHint, MapTag, overMap } from '../map/MapTags';
import { PlacingMap, type PlacingPhase } from '../map/PlacingMap';
import { useMapColors } from '../map/useMapColors';

type PlaceTab = 'set' | 'start';

/**
 * Keyed by the tab, so the list is a plain lookup. The constant assertion keeps the entries as
 * literal keys, which a typed translation function can check, where a plain array would widen them
 * to strings.
 */
const STEPS = {
  set: ['placeStep1', 'placeStep2', 'placeStep3', 'placeStep4'],
  start: ['placeStep2', 'placeStartStep', 'placeStep4'],
} as const;

/** How the driver shows the app where the car is. */
export function LessonPlace() {
  const { t } = useT();
  const [tab, setTab] = useState<PlaceTab>('set');
  // Goes into the key of the practice component, next to the tab. A restart needs no reset code:
  // state added to a practice tab later is cleared as well.
  const [attempt, setAttempt] = useState(0);
  // Works because both tabs take the same single prop. The name has a capital letter since JSX
  // would read a lower-case one as a built-in element.
  const Practice = tab === 'set' ? SetPositionTab : PoseTab;
  return (
    <>
      <LessonIntro>{t('placeIntro')}</LessonIntro>
      <LessonTabs<PlaceTab>
        value={tab}
        onChange={setTab}
        options={[
          { value: 'set', label: t('placeTabSet') },
          { value: 'start', label: t('placeTabStart') },
        ]}
      />
      <Practice key={`${tab} ${attempt}`} onRestart={() => setAttempt(attempt + 1)} />
      <StepsCard steps={STEPS[tab].map(step => t(step))} />
    </>
  );
}

/**
 * On the major street at x 250. PLACE_DOT lies on the minor street at x 110, so the picture shows
 * a dot on the wrong road.
 */
const PLACE_CAR = { x: 250, y: 210 };
const PLACE_DOT = { x: 110, y: 380, r: 44 };

/**
 * Centre lines of the streets, with the outer edges of the town at either end. The inner numbers
 * appear again in the paths of TOWN_STREETS, so a street moved here must be moved there too.
 */
const COLUMNS = [-150, -40, 110, 250, 400, 510];
const ROWS = [-150, -40, 120, 300, 470, 580];
/**
 * Taken off on every side of a cell, so two neighbouring blocks stand 28 units apart with the
 * street in the middle.
 */
const CELL_INSET = 14;
/**
 * Makes one block for each space between two lines, 5 by 5. Slicing off the first number gives the
 * far edge, while the index, which still counts from 0, finds the near edge in the full list.
 */
const CELLS = ROWS.slice(1).flatMap((bottom, row) =>
  COLUMNS.slice(1).map((right, column): Rectangle => {
    // For column 1 the near line is -40 and the far one 110, so x is -40 + 14 = -26 and the width
    // is 110 - 14 + 26 = 122.
    const [x, y] = [COLUMNS[column] + CELL_INSET, ROWS[row] + CELL_INSET];
    return { x, y, w: right - CELL_INSET - x, h: bottom - CELL_INSET - y };
  }),
);
/**
 * Picks the cell right of the line at 250 and below the line at -40, each plus the inset of 14.
 * The match is exact, so after a change to those lines or the inset no cell would be a park until
 * these numbers are changed as well.
 */
const isPark = ({ x, y }: Rectangle) => x === 264 && y === -26;
const TOWN = { parks: CELLS.filter(isPark), blocks: CELLS.filter(cell => !isPark(cell)) };
const TOWN_STREETS = {
  minor: 'M-40 -150V580M110 -150V580M400 -150V580M-150 -40H510M-150 120H510M-150 300H510M-150 470H510',
  major: 'M250 -150V580',
};

/** The dot is missing or on the wrong road. */
function SetPositionTab({ onRestart }: { onRestart(): void }) {
  const { t } = useT();
  const accent = useAccentTone();
  // Held here and not in the map, because the pin mark and the panel at the end depend on it too.
  const [step, setStep] = useState<PlacingPhase>('idle');
  // Undefined until a long press. Once there is a pin, its card replaces the hints, and placing
  // starts at it.
  const [pin, setPin] = useState<Point>();
  return (
    <>
      <LessonIntro>{t('placeSetIntro')}</LessonIntro>
      <PlacingMap
        step={step}
        onStep={setStep}
        onCancel={onRestart}
        car={PLACE_CAR}
        dot={PLACE_DOT}
        startAt={pin}
        onLongPress={setPin}
        scene={
          <>
            <Ground {...TOWN} />
            <Streets {...TOWN_STREETS} />
          </>
        }
        marks={pin && step === 'idle' ? <PinDot {...pin} /> : null}
        overlay={at => (
          <>
            <MapTag style={at({ x: PLACE_CAR.x + 18, y: PLACE_CAR.y - 14 })}>{t('placeCarTag')}</MapTag>
            {pin ? null : (
              <>
                {/* The pin's card would hide all but a strip of it. */}
                <MapTag style={at({ x: PLACE_DOT.x + 22, y: PLACE_DOT.y + 12 })}>{t('placeDotTag')}</MapTag>
                <PulseRing {...at(PLACE_CAR)} />
                <MapHint top={56}>{t('placeHoldHint')}</MapHint>
              </>
            )}
            <Appear from="top" style={overMap.topLeft}>
              <HudChip
                icon="location_on"
                label={t('placeOffer')}
                primary
                onPress={() => {
                  // Clears an earlier pin so that placing does not start from it. The button on
                  // the pin's card leaves the pin in place for the opposite reason.
                  setPin(undefined);
                  setStep('position');
                }}
              />
            </Appear>
            {pin ? (
              <Appear from="bottom" style={overMap.bottom}>
                <HudCard
                  icon="place"
                  tone={accent}
                  title={t('droppedPin')}
                  lines={<CardLine>{t('placePinBody')}</CardLine>}
                  onClose={() => setPin(undefined)}
                >
                  <CardActions>
                    <CardButton label={t('placeMeHere')} onPress={() => setStep('position')} wide primary />
                  </CardActions>
                </HudCard>
              </Appear>
            ) : null}
          </>
        )}
      />
      {step === 'done' ? (
        <Appear from="none">
          <OkPanel text={t('placeDone')}>
            <LessonLink label={t('placeAgain')} onPress={onRestart} />
          </OkPanel>
        </Appear>
      ) : null}
    </>
  );
}

/**
 * The middle of the car park drawn by CarPark, which spans 56 to 156 across and 196 to 270 down.
 */
const POSE_PARKED = { x: 106, y: 233, r: 12 };
/**
 * Named as the centre of a circle so that it can be spread straight into both circles of
 * WifiCircle.
 */
const POSE_WIFI = { cx: 318, cy: 70 };
/**
 * Some 27 units from the Wi-Fi centre, thus well inside its circle. The dot moves here after a no,
 * and placing starts here.
 */
const POSE_START = { x: 300, y: 90, r: 70 };
const POSE_CAR = { x: 176, y: 120 };
/**
 * Given to both the tag on the map and the question, so they name the same distance. It is not
 * measured from the drawing.
 */
const POSE_WIFI_M = 1200;
const POSE_VIEW = { top: -130, height: 480 };

/**
 * The streets at x 176 and 420 and at y 276 and -40 run through gaps between these blocks. The
 * block left of the park ends at y 134 and so leaves room for the car park beneath it.
 */
const QUARTER = {
  parks: [{ x: 190, y: -26, w: 216, h: 288 }],
  blocks: [
    { x: 14, y: 290, w: 150, h: 120 },
    { x: 190, y: 290, w: 216, h: 120 },
    { x: 14, y: -26, w: 150, h: 160 },
    { x: -136, y: -26, w: 136, h: 288 },
    { x: -136, y: 290, w: 136, h: 120 },
    { x: 434, y: -26, w: 76, h: 288 },
    { x: 434, y: 290, w: 76, h: 120 },
    { x: 14, y: -150, w: 392, h: 96 },
    { x: 14, y: 424, w: 392, h: 140 },
  ],
};
const QUARTER_STREETS = { minor: 'M-150 276H510M-150 -40H510M176 -150V580M420 -150V580' };

/** The app asks whether the car is still where it was parked. */
function PoseTab({ onRestart }: { onRestart(): void }) {
  const { t, language } = useT();
  const { text2 } = usePalette();
  // Undefined while the question is open. Any answer takes away the question, the Wi-Fi circle and
  // its tag.
  const [answer, setAnswer] = useState<'yes' | 'no'>();
  const [step, setStep] = useState<PlacingPhase>('idle');
  const distance = formatDistance(POSE_WIFI_M, language);
  // False both before an answer and after a yes, so in both cases the dot stays at the parking
  // place and the car is not shown apart from it.
  const isElsewhere = answer === 'no';
  return (
    <>
      <LessonIntro>{t('poseIntro')}</LessonIntro>
      <PlacingMap
        step={step}
        onStep={setStep}
        onCancel={onRestart}
        view={POSE_VIEW}
        car={POSE_CAR}
        carVisible={isElsewhere}
        dot={isElsewhere ? POSE_START : POSE_PARKED}
        startAt={POSE_START}
        scene={
          <>
            <Ground {...QUARTER} />
            <CarPark />
            <Streets {...QUARTER_STREETS} />
            {answer ? null : <WifiCircle />}
          </>
        }
        overlay={at =>
          answer ? null : (
            <>
              <MapChip
                text={fill(t('poseWifiTag'), { d: distance })}
                style={[at({ x: 190, y: 176 }), styles.wifiTag]}
              />
              <Appear from="top" style={overMap.top}>
                <PoseQuestionCard
                  distanceM={POSE_WIFI_M}
                  onAnswer={yes => {
                    setAnswer(yes ? 'yes' : 'no');
                    // Only a no goes on to placing the car. After a yes the position stands, so
                    // the phase is left at idle and the text below closes the exercise.
                    if (!yes) setStep('position');
                  }}
                />
              </Appear>
            </>
          )
        }
      />
      {answer ? (
        <ScreenCard>
          <T w="semibold">{t(isElsewhere ? 'poseNoTitle' : 'poseYesTitle')}</T>
          <T size={14} color={text2} style={styles.body}>
            {t(isElsewhere ? 'poseNoBody' : 'poseYesBody')}
          </T>
          {step === 'done' ? <OkPanel text={t('placeDone')} /> : null}
          <View style={styles.askAgain}>
            <LessonLink label={t('poseAskAgain')} onPress={onRestart} />
          </View>
        </ScreenCard>
      ) : null}
      <ExplainCard
        rows={[
          { label: t('guideWhen'), text: t('poseWhen') },
          { label: t('poseNotSureLabel'), text: t('poseNotSure') },
        ]}
      />
    </>
  );
}

/**
 * Part of the drawing, so it does not go through the translations.
 */
const PARKING_SIGN = 'P';

function CarPark() {
  const { minorCasing } = useMapColors();
  const { accent, onAccent } = usePalette();
  // Two rows of short lines with a lane between them: x 76 gives M76 200V222M76 244V266. The four
  // lines divide the width of 100 into five stalls of 20 units.
  const stalls = [76, 96, 116, 136].map(x => `M${x} 200V222M${x} 244V266`).join('');
  return (
    <>
      <Rect x={56} y={196} width={100} height={74} rx={6} fill={minorCasing} />
      <Path d={stalls} stroke="#FFFFFF" strokeWidth={2} />
      <Rect x={62} y={172} width={18} height={18} rx={4} fill={accent} />
      <SvgText x={71} y={185.5} fill={onAccent} fontFamily={Font.bold} fontSize={12} textAnchor="middle">
        {PARKING_SIGN}
      </SvgText>
    </>
  );
}

/** Where Wi-Fi puts the car. */
function WifiCircle() {
  // The group's fill colours the small centre, and the large circle overrides it with a colour of
  // its own. The car's real place is about 151 units from the centre, beyond the radius of 96, so
  // the drawing shows Wi-Fi pointing to a wrong spot.
  const { idle } = usePalette();
  return (
    <G fill={idle.c}>
      <Circle {...POSE_WIFI} r={96} fill={idle.a} stroke={idle.c} strokeWidth={1.5} strokeDasharray="5 4" />
      <Circle {...POSE_WIFI} r={5} />
    </G>
  );
}

/**
 * The text is small, so padding and an extra touch margin of 8 make it easier to hit.
 */
function LessonLink({ label, onPress }: { label: string; onPress(): void }) {
  const { accent } = usePalette();
  return (
    <PressableFeedback role="button" hitSlop={8} onPress={onPress} style={styles.link}>
      <T w="semibold" size={14} color={accent}>
        {label}
      </T>
    </PressableFeedback>
  );
}

/**
 * Aligning the link to the start keeps it as wide as its text; stretched, the whole width of the
 * card would react to a press.
 */
const styles = StyleSheet.create({
  // Keeps off the frame.
  wifiTag: { marginRight: 10 },
  body: { lineHeight: 20 },
  askAgain: { alignItems: 'flex-start' },
  link: { paddingVertical: 4 },
});
