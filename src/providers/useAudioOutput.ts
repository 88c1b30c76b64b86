import { useEffect, useState } from 'react';
import type { AudioOutputInfo } from '../platform/modules/audioOutput';
import { getRuntime } from '../services/runtime/appRuntime';
import { currentAudioOutput, describeOutput, isOffPhone, onAudioOutput } from '../services/voice/speakers';

/** Where the app's sound goes, followed and noted in the trip log while enabled. */
export function useAudioOutput(enabled: boolean): { output: AudioOutputInfo | null; offPhone: boolean } {
  const [output, setOutput] = useState<AudioOutputInfo | null>(null);
  useEffect(() => {
    if (!enabled) return;
    let lastKey: string | null = null;
    const see = (seen: AudioOutputInfo | null, since: string) => {
      const key = seen && `${seen.kind} ${seen.name}`;
      if (!seen || key === lastKey) return;
      lastKey = key;
      setOutput(seen);
      getRuntime().recorder.note(`audio output${since}: ${describeOutput(seen)}`);
    };
    see(currentAudioOutput(), '');
    const end = onAudioOutput(next => see(next, ' now'));
    return () => {
      end();
      setOutput(null);
    };
  }, [enabled]);
  return { output, offPhone: output !== null && isOffPhone(output) };
}
