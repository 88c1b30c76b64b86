/*
 * Draws the bar that leads from the map to the route, the vehicle and the remaining screens.
 * `BottomBar` turns the trip, the link to the car and the waiting updates into labels, a highlight
 * and badges. `HudAction` adds the press that pushes a screen, and leaves the drawing to
 * `BarItem`, which knows nothing of navigation and can be used without it.
 */
import { memo, type Ref } from 'react';
import { type LayoutChangeEvent, StyleSheet, View } from 'react-native';
import Animated from 'react-native-reanimated';
import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { useScreens } from '../../platform/screens';
import type { IconName } from '../../platform/symbolIcon';
import { useUpdateBadges } from '../../services/updates/updateCenter';
import { GlassFill } from '../../theme/glass';
import { Icon } from '../../theme/icon';
import { type ToneName, usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { T } from '../../theme/text';
import { usePanelStyle } from '../overlay/HudKit';
import type { LinkBadge } from '../status/navStatus';
import { useLinkBadge } from '../status/useNavStatus';

/**
 * The record has to cover each `LinkBadge`, so a new state doesn't compile until it has a tone and
 * a label.
 */
const BADGES: Record<LinkBadge, { tone: ToneName; label: TextKey }> = {
  ok: { tone: 'ok', label: 'badgeOk' },
  busy: { tone: 'warn', label: 'badgeBusy' },
  bad: { tone: 'bad', label: 'badgeBad' },
};

export interface BottomBarProps {
  /** A trip is being recorded. */
  recording: boolean;
  /**
   * Should stay the same function between renders: `memo` compares the props one by one, and a new
   * one would draw the bar again each time.
   */
  onLayout?(event: LayoutChangeEvent): void;
  ref?: Ref<View>;
}

/** The ways from the map to the other screens, with the connection to the car as a light. */
export const BottomBar = memo(function BottomBar({ recording, onLayout, ref }: BottomBarProps) {
  const { t } = useT();
  // Passed on in each state, 'ok' included, so the vehicle always has its light, while the badge
  // for updates comes and goes.
  const link = useLinkBadge();
  // `any` decides whether there is a badge, `app` only how it is read out. The badge borrows 'bad'
  // from the link's states for its colour.
  const updates = useUpdateBadges();
  return (
    <View ref={ref} onLayout={onLayout} style={[usePanelStyle(), bar.panel]}>
      <GlassFill radius={BAR_RADIUS} />
      <HudAction icon="alt_route" label={t('route')} href="/route" />
      <HudAction
        icon="directions_car"
        label={t(recording ? 'driving' : 'vehicle')}
        href="/vehicle"
        highlight={recording}
        badge={link}
        badgeLabel={t(BADGES[link].label)}
      />
      <HudAction
        icon="more_horiz"
        label={t('more')}
        href="/more"
        badge={updates.any ? 'bad' : undefined}
        badgeLabel={t(updates.app ? 'appUpdateAvailable' : 'updateAvailable')}
      />
    </View>
  );
});

interface HudActionProps extends BarItemProps {
  /** The path of its screen. */
  href: string;
}

/**
 * Keeps `href` to itself and hands on the rest, so a prop added to `BarItemProps` reaches
 * `BarItem` with no change here.
 */
function HudAction({ href, ...item }: HudActionProps) {
  const { push } = useScreens();
  return (
    <PressableFeedback role="button" onPress={() => push(href)} style={bar.action}>
      <BarItem {...item} />
    </PressableFeedback>
  );
}

export interface BarItemProps {
  icon: IconName;
  label: string;
  /**
   * Without it no badge is drawn; 'busy' is the one state that also pulses.
   */
  badge?: LinkBadge;
  /**
   * Goes unused where there is no `badge`, so a caller may pass it regardless.
   */
  badgeLabel?: string;
  highlight?: boolean;
}

/** What one place of the bar shows. */
export function BarItem({ icon, label, badge, badgeLabel, highlight }: BarItemProps) {
  const palette = usePalette();
  // A fragment, so its parts are laid out by the parent, which has to center them and be what the
  // absolute badge is placed against, as `bar.action` is.
  return (
    <>
      <Icon name={icon} size={24} color={palette.text} />
      <T w="medium" size={12} color={highlight ? palette.accent : palette.text} fit>
        {label}
      </T>
      {badge ? (
        // Named for screen readers, which can't see its colour.
        <Animated.View
          role="img"
          aria-label={badgeLabel}
          style={[
            bar.badge,
            { backgroundColor: palette[BADGES[badge].tone].c, borderColor: palette.groupBg },
            badge === 'busy' && PULSE,
          ]}
        />
      ) : null}
    </>
  );
}

/** The platform's own animation: it goes on while the app is busy with its map. */
const PULSE = {
  animationName: { to: { transform: [{ scale: 1 }] } },
  animationDuration: 500,
  animationDirection: 'alternate',
  animationIterationCount: 'infinite',
  animationTimingFunction: 'ease-in-out',
} as const;

/**
 * Shared by the panel and its glass, whose corners must agree. It is also the panel's padding of 6
 * plus the 24 of an action's radius, which keeps the inner and outer curves parallel.
 */
export const BAR_RADIUS = 30;

/**
 * The badge starts 21 to the right of the middle and is 16 wide, so its center is at 29, clear of
 * the icon, which reaches 12. At rest it is scaled by 0.75 to 12 across. `PULSE` names no start,
 * so it swings between this scale and the full 16; without the transform here there would be
 * nothing to see.
 */
export const bar = StyleSheet.create({
  panel: { flexDirection: 'row', gap: 4, padding: 6, borderRadius: BAR_RADIUS },
  action: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 3,
    height: 60,
    borderRadius: 24,
  },
  badge: {
    position: 'absolute',
    top: 6,
    left: '50%',
    marginLeft: 21,
    width: 16,
    height: 16,
    borderWidth: 2.5,
    borderRadius: 8,
    transform: [{ scale: 0.75 }],
  },
});
