/*
 * Lets the driver try out the states of the position dot on a small map. The chosen state selects
 * one entry of a table, and that entry feeds the circle, the status pill and the explanation
 * together, so they can't disagree. Two states add something of their own: one the time since the
 * last trusted position, the other a ghost dot with its button.
 */
import { useState } from 'react';
import type { ViewStyle } from 'react-native';
import { Circle } from 'react-native-svg';
import { useT } from '../../../i18n/provider';
import type { TextKey } from '../../../i18n/strings';
import { usePalette } from '../../../theme/palette';
import { ChoiceChips, ExplainCard, LessonIntro } from '../kit/LessonKit';
import { Puck } from '../map/glyphs';
import { MiniMap } from '../map/LessonMap';
import { MapChip, SinceTrustedMock, type StatusLook, StatusPillMock } from '../map/MapMocks';
import { useNudgedHeading } from '../map/useNudgedHeading';

/**
 * Each state needs an entry in the table below, which is typed over this union.
 */
type DotState = 'ok' | 'approx' | 'nofix' | 'spoof' | 'reacq';

/**
 * Extends what the status pill shows by what the rest of the lesson needs, so one entry describes
 * a whole state.
 */
interface DotLook extends StatusLook {
  chip: TextKey;
  /** Radius of the circle, in units of the map. */
  r: number;
  app: TextKey;
  you: TextKey;
}

/**
 * The radius is picked for the picture and isn't to scale: 5 m is drawn with 14 and 300 m with 74.
 * The order here is the order of the chips.
 */
const STATES: Record<DotState, DotLook> = {
  ok: {
    chip: 'dotChipOk',
    color: 'ok',
    label: 'sOk',
    source: 'srcGnss',
    accuracyM: 5,
    r: 14,
    app: 'dotOkApp',
    you: 'dotOkYou',
  },
  approx: {
    chip: 'dotChipApprox',
    color: 'warn',
    label: 'sApprox',
    source: 'dotSourceCell',
    accuracyM: 300,
    r: 74,
    app: 'dotApproxApp',
    you: 'dotApproxYou',
  },
  nofix: {
    chip: 'dotChipNoFix',
    color: 'idle',
    label: 'sNoFix',
    source: 'srcDR',
    accuracyM: 40,
    r: 36,
    app: 'dotNoFixApp',
    you: 'dotNoFixYou',
  },
  spoof: {
    chip: 'dotChipSpoof',
    color: 'bad',
    label: 'sUntrusted',
    source: 'srcDR',
    accuracyM: 25,
    r: 28,
    app: 'dotSpoofApp',
    you: 'dotSpoofYou',
  },
  reacq: {
    chip: 'dotChipReacq',
    color: 'warn',
    label: 'sReacq',
    source: 'srcVerify',
    accuracyM: 20,
    r: 22,
    app: 'dotReacqApp',
    you: 'dotReacqYou',
  },
};

/**
 * The roads run 10 past the edges of the 358 by 250 area, so their ends stay out of sight.
 */
const MAP = {
  width: 358,
  height: 250,
  parks: [{ x: 196, y: 24, w: 70, h: 92 }],
  blocks: [
    { x: 14, y: 24, w: 64, h: 92 },
    { x: 102, y: 24, w: 64, h: 92 },
    { x: 292, y: 24, w: 60, h: 92 },
    { x: 14, y: 160, w: 64, h: 80 },
    { x: 292, y: 160, w: 60, h: 80 },
  ],
  minor: 'M-10 138H370M90 -10V260M280 -10V260',
  major: 'M184 -10V260',
};
/**
 * On the main road, which runs along x 184. Even the widest circle fits: 168 plus 74 is 242,
 * within the height of 250.
 */
const DOT = { x: 184, y: 168 };
/** Where spoofed satellites put the car, clear of the pill. */
const GHOST = { cx: 318, cy: 98 };

/** The five things that the position dot can say. */
export function LessonDot() {
  const { t } = useT();
  const palette = usePalette();
  // Begins without a fix, so the chip with the time since the last trusted position shows at once.
  const [state, setState] = useState<DotState>('nofix');
  const headingDeg = useNudgedHeading(0);
  // Takes out what the circle and the card use; the rest goes to the pill as it is.
  const { r, app, you, ...status } = STATES[state];
  // Only the first state counts as trusted, and the dot and the pill get the same answer.
  const trusted = state === 'ok';
  // The dot comes after the ghost among the marks, so it is drawn on top, as SVG paints in order.
  // The pill and the chips are children of the map instead of marks.
  return (
    <>
      <LessonIntro>{t('dotIntro')}</LessonIntro>
      <MiniMap
        {...MAP}
        marks={
          <>
            {state === 'spoof' ? <Ghost /> : null}
            <Puck {...DOT} r={r} trusted={trusted} headingDeg={headingDeg} />
          </>
        }
      >
        <StatusPillMock {...status} trusted={trusted} />
        {state === 'nofix' ? <SinceTrustedMock minutes={4} backM={2300} /> : null}
        {state === 'spoof' ? <MapChip text={t('showGhost')} button style={GHOST_BUTTON} /> : null}
      </MiniMap>
      <ChoiceChips<DotState>
        value={state}
        onChange={setState}
        options={(Object.keys(STATES) as DotState[]).map(value => ({
          value,
          label: t(STATES[value].chip),
          color: palette[STATES[value].color].c,
        }))}
      />
      <ExplainCard
        rows={[
          { label: t('guideApp'), text: t(app) },
          { label: t('guideYou'), text: t(you), strong: true },
        ]}
      />
    </>
  );
}

/**
 * A dashed circle with a filled centre in the idle colour sets it apart from the real dot.
 */
function Ghost() {
  const { idle } = usePalette();
  return (
    <>
      <Circle {...GHOST} r={16} fill={idle.a} stroke={idle.c} strokeWidth={1.5} strokeDasharray="4 3" />
      <Circle {...GHOST} r={6} fill={idle.c} />
    </>
  );
}

/**
 * Anchored to both sides with a margin of 10, and its radius is half the height, which gives round
 * ends.
 */
const GHOST_BUTTON: ViewStyle = {
  left: 10,
  right: 10,
  bottom: 10,
  height: 36,
  maxWidth: '100%',
  alignItems: 'center',
  borderRadius: 18,
};
