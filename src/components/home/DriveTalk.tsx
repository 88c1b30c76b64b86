import { useEffect } from 'react';
import { usePosition } from '../../providers/position';
import { useRouteSnapshot } from '../../providers/runtime';
import { useVoiceGuidance } from '../../providers/useVoiceGuidance';
import { tripUndo } from '../../services/navigation/tripUndo';
import { useVoiceMuted, useVoiceVolume } from '../../services/voice/voiceSettings';
import { usePlaceReminder } from '../hud/usePlaceReminder';

/** Speaks along the drive, and draws nothing: it looks at every position. */
export function DriveTalk({ offersPlacing }: { offersPlacing: boolean }) {
  const route = useRouteSnapshot();
  const dot = usePosition();
  const [isMuted] = useVoiceMuted();
  const muted = useVoiceVolume() === 0 || isMuted;
  useVoiceGuidance(route, dot?.speedMps, muted);
  usePlaceReminder({ offered: offersPlacing, muted, dot });

  const destination = route?.destination;
  useEffect(() => {
    if (!destination) return;
    return () => {
      // Its stop went with the route; on the next one the offer would mean nothing.
      if (tripUndo.getSnapshot()?.kind === 'stop') tripUndo.clear();
    };
  }, [destination]);
  return null;
}
