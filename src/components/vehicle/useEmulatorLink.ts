/*
 * Applies the parameters of the current route to the developer settings and to the emulator's next
 * drive, again whenever one of them changes. Nothing happens while developer tools are not
 * allowed.
 */
import { useEffect } from 'react';
import { parseHeadingProfile, parseSpeedProfile } from '../../devtools/emulator/driveProfile';
import { driveProfileNext } from '../../devtools/emulator/drivingEmulator';
import { useParams } from '../../platform/screens';
import { useRuntime } from '../../providers/runtime';
import { useDeveloperTools } from '../../providers/useDeveloperTools';

/** A link can offer the emulated adapters, and tell how the next emulated car drives. */
export function useEmulatorLink(): void {
  const { setDevSettings } = useRuntime();
  const { emulators, cycle, turn, at } = useParams();
  const isAllowed = useDeveloperTools();
  useEffect(() => {
    if (!isAllowed) return;
    // Only switches the emulators on; a route without the parameter leaves the setting as it is.
    if (emulators === '1') setDevSettings({ showEmulators: true });
    if (!cycle) return;
    // '1500' gives 1500, while a missing or non-numeric start ends as null.
    const startMs = at ? Number(at) : Number.NaN;
    driveProfileNext(
      parseSpeedProfile(cycle),
      parseHeadingProfile(turn),
      Number.isFinite(startMs) ? startMs : null,
    );
  }, [isAllowed, emulators, cycle, turn, at, setDevSettings]);
}
