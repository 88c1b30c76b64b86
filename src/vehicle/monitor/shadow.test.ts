/*
 * Drives the shadow through whole windows against a scripted adapter and a clock that moves only
 * when told. A test opens a window, feeds monitor text by hand, closes it, then checks the
 * commands sent, the windows reported and the notes written. The filter test is switched off in
 * the helper, so the first window follows the plain setup directly.
 */
import { expect, test } from 'vitest';
import type { ExchangeRecord } from '../elm/exchange';
import type { RawSend } from '../elm/session';
import { VirtualClock } from '../virtualClock';
import type { CanWindow } from './frames';
import { CanShadow, type CanShadowDeps } from './shadow';

/**
 * Ten characters for one frame of the wanted id; the byte counts and rates expected below rest on
 * that length.
 */
const FRAME = '215 01 02\r';

/** A shadow without its filter test, and an adapter that answers by the script, else "OK". */
function createShadow(deps: Partial<CanShadowDeps> = {}) {
  const clock = new VirtualClock();
  const sent: string[] = [];
  const answers: Partial<ExchangeRecord>[] = [];
  const notes: string[] = [];
  const windows: CanWindow[] = [];
  const rawSend: RawSend = async (command, timeoutMs) => {
    // Only stops, sent as an empty command, use up scripted answers; setup, reopening and pinning
    // get "OK".
    const answer = command === '' ? answers.shift() : undefined;
    sent.push(command || `<stop ${timeoutMs}>`);
    const txUs = clock.nowUs();
    // A timeout costs its full wait, any other answer 40 ms, so stop times come out exact.
    clock.advance(answer?.status === 'timeout' ? timeoutMs : 40);
    const raw = command === '' ? 'STOPPED\r\r>' : 'OK\r\r>';
    // The scripted answer is spread last, so it can override even the receive time.
    return { command, status: 'ok', lines: [], raw, txUs, rxUs: clock.nowUs(), ...answer };
  };
  const shadow = new CanShadow({
    clock,
    // The monitor's start bypasses `rawSend`, yet lands in the same list to keep the order of
    // commands checkable.
    writeRaw: async text => void sent.push(text.trim()),
    ids: [0x215],
    idDigits: 3,
    pinnedEcu: 0x7e8,
    awake: () => true,
    moving: () => true,
    onFrames: () => {},
    onWindow: window => windows.push(window),
    onEvent: (_, fullText) => notes.push(fullText),
    onStatus: () => {},
    onFailed: (reason, frozen) => notes.push(`failed${frozen ? ' frozen' : ''}: ${reason}`),
    selfTest: false,
    ...deps,
  });
  const open = () => shadow.start(rawSend);
  const close = () => shadow.stop(rawSend);
  const hear = (text: string) => shadow.onText(text, clock.nowUs());
  return { shadow, clock, sent, answers, notes, windows, open, close, hear };
}

test('sets up once, then only opens and pins the filter, unless somebody else changed it', async () => {
  const { shadow, sent, open, close } = createShadow();
  await open();
  await close();
  expect(sent.splice(0).join(' ')).toBe('ATH1 ATAR STCMM0 STFPA215,7FF ATCS STM <stop 1000> ATCRA7E8');
  await open();
  await close();
  // The first close left the filter pinned, so the second window needs a bare ATCRA but no setup.
  expect(sent.splice(0).join(' ')).toBe('ATCRA STM <stop 1000> ATCRA7E8');

  const record = { status: 'ok' as const, lines: [], raw: '', txUs: 0, rxUs: 0 };
  // None of these touches the listening setup; STI is the one ST command that is let off.
  for (const command of ['010D', 'ATRV', 'STI']) shadow.onExchange({ ...record, command });
  await open();
  await close();
  expect(sent.splice(0)[0]).toBe('ATCRA');
  shadow.onExchange({ ...record, command: 'AT SP 6' });
  await open();
  expect(sent[0]).toBe('ATH1');
});

test.each([
  [3, null, 'ATCRA7EX'],
  [8, null, 'ATCRA18DAF1XX'],
] as const)('pins to any ECU when none is known', async (idDigits, pinnedEcu, pin) => {
  const { sent, open, close } = createShadow({ idDigits, pinnedEcu });
  await open();
  await close();
  expect(sent.at(-1)).toBe(pin);
});

test('a monitor that ends by itself is followed by a pin, and the third time by the end', async () => {
  const { shadow, sent, notes, windows, open, close, hear } = createShadow();
  for (let i = 1; i <= 3; i++) {
    await open();
    hear(`${FRAME}${FRAME}`);
    hear('?\r\r>');
    expect(shadow.running).toBe(true);
    sent.length = 0;
    await close();
    // The prompt already ended the monitor, so closing sends no stop, only the overdue pin.
    expect(sent).toEqual(['ATCRA7E8']);
    expect(shadow.running).toBe(false);
  }
  expect(windows[0]).toMatchObject({ frames: 2, endedItself: true, stopMs: null });
  // The first note, skipped here, reports the setup.
  expect(notes.slice(1)).toEqual([
    'the monitor ended by itself (1): "?"',
    'the monitor ended by itself (2): "?"',
    'off: the monitor ended by itself 3 times',
    'failed: the monitor ended by itself 3 times',
  ]);
  expect([shadow.wanted(), shadow.status.state]).toEqual([false, 'failed']);
});

test('a full buffer ends a window, never the listening', async () => {
  let full = 0;
  const { shadow, clock, notes, open, close, hear } = createShadow({ onBufferFull: () => full++ });
  for (let i = 0; i < 7; i++) {
    await open();
    clock.advance(1000);
    hear(`${FRAME.repeat(500)}BUFFER FULL\r\r>`);
    await close();
  }
  // Seven full buffers pass the limit of three self-ended windows without failing, because they
  // are counted apart; only the first five are noted.
  expect([full, shadow.wanted()]).toEqual([7, true]);
  expect(notes.slice(1)).toHaveLength(5);
  // 5000 characters of frames plus 14 of the closing text in 1 s give 5.0 KB/s.
  expect(notes[1]).toBe('buffer full (1) after 1.0 s at 5.0 KB/s');
});

const silent = { status: 'timeout' as const, raw: '' };
const noPrompt = { status: 'timeout' as const, raw: FRAME };

test('a stop without any answer means a frozen adapter', async () => {
  const { sent, answers, notes, windows, open, close, hear, clock } = createShadow();
  await open();
  hear(FRAME);
  clock.advance(300);
  answers.push(silent, silent);
  await close();
  // No pin follows: a frozen adapter ends the stop early.
  expect(sent.slice(-2)).toEqual(['<stop 1000>', '<stop 1000>']);
  expect(windows[0]).toMatchObject({ stopMs: null, stopRetried: true });
  expect(notes.at(-1)).toBe(
    'failed frozen: no answer at all after stopping the monitor ' +
      '(window 300 ms, 1 frames, 10 bytes, last output 300 ms before the stop)',
  );
});

test('a stop that needs a second try, and stops that never see a prompt', async () => {
  const { answers, notes, windows, open, close } = createShadow();
  await open();
  answers.push(noPrompt);
  await close();
  // 1000 ms of the first try plus 40 ms of the second; the frame came in the first stop's answer
  // and still counts.
  expect(windows[0]).toMatchObject({ frames: 1, stopMs: 1040, stopRetried: true });
  for (let i = 0; i < 3; i++) {
    await open();
    // Some text without a prompt is not silence, so it takes three such windows to fail, and not
    // as frozen.
    answers.push(noPrompt, noPrompt);
    await close();
  }
  expect(notes.at(-1)).toBe('failed: no prompt after stopping the monitor 3 times');
});

test('waits for a stop as long as stops have taken', async () => {
  const { sent, answers, clock, open, close } = createShadow();
  const waits: string[] = [];
  for (let i = 0; i < 32; i++) {
    await open();
    const startUs = clock.nowUs();
    answers.push({
      get rxUs() {
        return startUs + 120_000;
      },
    });
    await close();
    waits.push(sent.filter(command => command.startsWith('<stop')).at(-1)!);
  }
  // The 30th window has only 29 latencies behind it and waits the maximum; the 31st has 30, so it
  // waits 3 × 120 ms.
  expect([waits[29], waits[30]]).toEqual(['<stop 1000>', '<stop 360>']);
});

test('hearing none of the ids moves on to the next way of opening, but only on the road', async () => {
  let moving = false;
  const { clock, notes, open, close, hear } = createShadow({ moving: () => moving });
  const deafWindows = async (seconds: number) => {
    for (let i = 0; i < seconds; i++) {
      await open();
      clock.advance(1000);
      await close();
    }
  };
  await deafWindows(60);
  expect(notes).toHaveLength(1);
  moving = true;
  await deafWindows(4);
  await open();
  hear(FRAME);
  await close();
  // The frame heard before set the deaf time back to zero, so these 4 s stay under the limit of 5
  // s and one more second reaches it.
  await deafWindows(4);
  expect(notes).toHaveLength(1);
  await deafWindows(1);
  expect(notes.at(-1)).toBe(
    '5 s of listening heard none of the ids after ATCRA: the filter opens by ATCRAXXX from now on',
  );
});
