import { sameBy, useNews, useRuntime } from '../../providers/runtime';
import { useVoiceGuidance } from '../../providers/useVoiceGuidance';
import type { ShownPosition } from '../../services/position/shownPosition';
import { useVoiceMuted, useVoiceVolume } from '../../services/voice/voiceSettings';
import { dotSettled, usePlaceReminder } from '../hud/usePlaceReminder';

/** Speaks along the drive, and draws nothing. */
export function DriveTalk({ offersPlacing }: { offersPlacing: boolean }) {
  const { position } = useRuntime();
  const [isMuted] = useVoiceMuted();
  const muted = useVoiceVolume() === 0 || isMuted;
  useVoiceGuidance(muted);
  usePlaceReminder({ offered: offersPlacing, muted, dot: useNews(position, isAsSettled) });
  return null;
}

const isAsSettled = sameBy((dot: ShownPosition | null) => [dotSettled(dot)]);
