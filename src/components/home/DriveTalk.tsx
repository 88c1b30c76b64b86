import { useEffect } from 'react';
import { sameBy, useNews, useRuntime } from '../../providers/runtime';
import { useVoiceGuidance } from '../../providers/useVoiceGuidance';
import { tripUndo } from '../../services/navigation/tripUndo';
import type { ShownPosition } from '../../services/position/shownPosition';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { useVoiceMuted, useVoiceVolume } from '../../services/voice/voiceSettings';
import { dotSettled, usePlaceReminder } from '../hud/usePlaceReminder';

/** Speaks along the drive, and draws nothing. */
export function DriveTalk({ offersPlacing }: { offersPlacing: boolean }) {
  const { routes, position } = useRuntime();
  const [isMuted] = useVoiceMuted();
  const muted = useVoiceVolume() === 0 || isMuted;
  useVoiceGuidance(muted);
  usePlaceReminder({ offered: offersPlacing, muted, dot: useNews(position, isAsSettled) });

  const destination = useNews(routes, isSameDestination)?.destination;
  useEffect(() => {
    if (!destination) return;
    return () => {
      // Its stop went with the route; on the next one the offer would mean nothing.
      if (tripUndo.getSnapshot()?.kind === 'stop') tripUndo.clear();
    };
  }, [destination]);
  return null;
}

const isAsSettled = sameBy((dot: ShownPosition | null) => [dotSettled(dot)]);

const isSameDestination = sameBy((route: RouteSnapshot | null) => [route?.destination]);
