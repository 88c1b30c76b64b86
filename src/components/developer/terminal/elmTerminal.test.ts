/*
 * Runs the terminal against an emulated adapter in a moving car and watches the speed that the
 * link reads meanwhile. Plain requests and surveys must let the speed go on without a new
 * connection. Typed settings may stop it, but only until the terminal is closed and the link has
 * connected again.
 */
import { expect, test } from 'vitest';
import { STN_PROFILE } from '../../../devtools/emulator/emulatorProfiles';
import { driveWith } from '../../../devtools/emulator/linkRig';
import { MAZDA_BROADCAST } from '../../../devtools/emulator/mazdaFrames';
import { ElmTerminal } from './elmTerminal';

/** A terminal in a car at 50 km/h. */
async function openTerminal() {
  const rig = await driveWith({ ...STN_PROFILE, broadcast: MAZDA_BROADCAST });
  const terminal = new ElmTerminal(rig.link);
  const speeds: number[] = [];
  rig.link.onSpeed(({ raw }) => speeds.push(raw));
  return {
    ...rig,
    terminal,
    /** The entry that this adds to the log. */
    async answer(ask: () => void) {
      // Asking must set the busy flag at once, or the wait would end before the answer. The newest
      // entry is the first in the log.
      ask();
      await rig.time.until(() => !terminal.busy.get(), 30_000, 'the answer');
      return terminal.log.get()[0];
    },
    /** What the link reads of the car's speed in that time. */
    async speedsWithin(ms: number) {
      // Emptied in place, as the listener keeps adding to this same array.
      speeds.length = 0;
      await rig.time.run(ms);
      // Each speed is listed once: [50] is a steady reading, [] none at all.
      return [...new Set(speeds)];
    },
  };
}

test('answers commands and surveys during a drive, whose speed goes on after each', async () => {
  const { terminal, answer, speedsWithin, told } = await openTerminal();
  // Hexadecimal 32 is 50, the speed of the car. The spaces around the command are trimmed, and ids
  // are taken with or without 0x.
  const cases: [() => void, object][] = [
    [
      () => terminal.run(' 010D '),
      { command: '010D', status: 'ok', lines: [expect.stringMatching(/41 ?0D ?32/)] },
    ],
    [
      () => terminal.surveyAll(),
      {
        command: 'STM all ids',
        status: 'ok',
        lines: expect.arrayContaining([expect.stringMatching(/^3 ids, 375 frames in 3\.0 s/)]),
      },
    ],
    [
      () => terminal.surveyIds('0x215, 228', ''),
      {
        command: 'STM 0x215, 228',
        status: 'ok',
        lines: [
          expect.stringMatching(/^2 ids/),
          expect.stringMatching(/^215 {3}50\.\d Hz/),
          expect.stringMatching(/^228/),
        ],
      },
    ],
  ];
  for (const [ask, entry] of cases) {
    expect(await answer(ask)).toMatchObject(entry);
    expect(await speedsWithin(2000)).toEqual([50]);
  }
  // Nothing typed above was a setting, so closing must not connect anew.
  terminal.close();
  await speedsWithin(1000);
  expect(told().filter(event => event.startsWith('connect'))).toEqual([]);
});

test('a typed setting costs the moving car its speed only until the terminal closes', async () => {
  const { terminal, answer, speedsWithin, reach } = await openTerminal();
  // The second is in small letters and spaced, and has to be known as a setting all the same.
  for (const setting of ['ATSP3', 'at sh 7e1']) {
    await answer(() => terminal.run(setting));
    // A reading already under way may still arrive in this second; after it there must be none for
    // two minutes.
    await speedsWithin(1000);
    expect([setting, await speedsWithin(120_000)]).toEqual([setting, []]);
    // The same terminal serves the next setting, so it must stay usable after closing.
    void terminal.close();
    // Without this step the polling from before the close could pass for the new one.
    await reach('connecting');
    await reach('polling');
    expect([setting, await speedsWithin(10_000)]).toEqual([setting, [50]]);
  }
});
