/*
 * Shows the voice lesson: a planned route on the town map under a real route banner, a caption for
 * what the driver hears, and a volume control. One route feeds the banner, the caption and the
 * spoken sample. The level, the mute flag and `offPhone` together choose the caption's text, with
 * silence checked before mute and mute before the output. Letting go of the volume control speaks
 * the first turn, while muting or reaching zero cuts that sample off.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { formatDistance } from '../../../i18n/measures';
import { useT } from '../../../i18n/provider';
import { fill, type TextKey } from '../../../i18n/strings';
import { useAudioOutput } from '../../../providers/useAudioOutput';
import { usePalette } from '../../../theme/palette';
import { ScreenSection } from '../../../theme/section';
import { T } from '../../../theme/text';
import { RouteBanner } from '../../hud/RouteBanner';
import { LOUDEST, VolumeLevel } from '../../settings/VolumeLevel';
import { LessonIntro } from '../kit/LessonKit';
import { Puck, RouteLine } from '../map/glyphs';
import { overMap } from '../map/MapTags';
import { CAR, H, plan, TOP } from '../town/lessonTown';
import { TownMap } from '../town/TownMap';
import { useLessonVoice } from './useLessonVoice';

/** North from the car and then to the right, which the texts speak of. */
const DESTINATION = { x: 330, y: TOP + 200 };

/** The voice: how loud, where it plays, and how to silence it. */
export function LessonVoice() {
  const { t } = useT();
  // The initializer runs once per mount, so redraws caused by the volume or mute state keep the
  // same route object.
  const [route] = useState(() => plan(CAR, DESTINATION, 0, 1));
  const [level, setLevel] = useState(8);
  const [muted, setMuted] = useState(false);
  const { offPhone } = useAudioOutput(true);
  const voice = useLessonVoice();
  // `muted` still holds the value from before the tap here, so the sample is hushed only on the
  // way into mute; unmuting speaks nothing by itself.
  const toggle = () => {
    if (!muted) voice.hush();
    setMuted(!muted);
  };
  const marks = (
    <>
      <RouteLine d={route.path} />
      <Puck {...CAR} r={12} headingDeg={0} />
    </>
  );
  return (
    <>
      <LessonIntro>{t('voiceIntro')}</LessonIntro>
      <TownMap marks={marks}>
        <View style={overMap.top}>
          <RouteBanner
            route={route.snapshot}
            muted={muted}
            offPhone={offPhone}
            onStop={() => {}}
            onToggleVoice={level > 0 ? toggle : undefined}
          />
        </View>
        <Caption
          text={level === 0 ? 'voiceSilent' : muted ? 'voiceMuted' : offPhone ? 'voiceSayCar' : 'voiceSay'}
          isQuiet={level === 0 || muted}
          turnM={route.snapshot.maneuvers?.[1]?.atM ?? 0}
        />
      </TownMap>
      <ScreenSection title={t('voiceVolume')} plain>
        <VolumeLevel
          level={level}
          note="voiceLessonVolumeNote"
          onChange={next => {
            setLevel(next);
            // Hushes as soon as the level reaches zero, without waiting for `onRelease`.
            if (next === 0) voice.hush();
          }}
          onRelease={last => voice.say(route, last / LOUDEST)}
        />
      </ScreenSection>
    </>
  );
}

interface CaptionProps {
  text: TextKey;
  isQuiet: boolean;
  /** Distance to the turn that is told. */
  turnM: number;
}

/** What the driver hears, as a speech bubble. */
function Caption({ text, isQuiet, turnM }: CaptionProps) {
  const { t, language } = useT();
  const palette = usePalette();
  const [background, color] = isQuiet ? [palette.panelSolid, palette.text2] : [palette.text, palette.bg];
  // The distance is rounded to the nearest ten before it is formatted: 147 gives 10 * 15 = 150,
  // and anything below 5 gives 0.
  return (
    <View style={[styles.caption, { backgroundColor: background }]}>
      <T w="medium" size={13} color={color}>
        {fill(t(text), { d: formatDistance(10 * Math.round(turnM / 10), language) })}
      </T>
    </View>
  );
}

/**
 * The caption's `top` is a percentage, so it follows the height of its parent; it lies 32 units
 * further down than the `y` of `DESTINATION`.
 */
const styles = StyleSheet.create({
  caption: {
    position: 'absolute',
    left: '34%',
    right: 12,
    top: `${(100 * (TOP + 232)) / H}%`,
    paddingHorizontal: 14,
    paddingVertical: 10,
    borderRadius: 16,
    pointerEvents: 'none',
  },
});
