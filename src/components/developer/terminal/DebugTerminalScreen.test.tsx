// @vitest-environment happy-dom
import { cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { en } from '../../../i18n/strings';
import { getRuntime } from '../../../services/runtime/appRuntime';
import { plugInKnownAdapter } from '../../../services/runtime/testing/emulatedDevice';
import { newDrawingPhone, openScreen, pass, press } from '../../testing/drawnScreen';
import { DebugTerminalScreen } from './DebugTerminalScreen';

vi.mock('../../../theme/pressable');

beforeEach(newDrawingPhone);
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Sends by the return key and not by the button, which is disabled without a session.
 */
async function enter(command: string): Promise<void> {
  const field = screen.getByRole('textbox');
  fireEvent.change(field, { target: { value: command } });
  fireEvent.keyDown(field, { key: 'Enter' });
  await pass(100);
}

test('tells what keeps a command from the adapter, and sets the adapter up again after a typed setting', async () => {
  plugInKnownAdapter();
  const { link } = getRuntime();
  const view = await openScreen(DebugTerminalScreen);
  // The quick command is disabled before there is a session, so no entry may appear in the log.
  await press('ATI');
  expect(screen.queryByText(/^>/)).toBeNull();
  // The return key gets through, and the link says what is wrong.
  await enter('ATRV');
  screen.getByText('Error: no adapter session');
  screen.getByText(en.adapterDisconnected);

  void link.connect('ble:OBDII');
  await pass(20_000);
  expect(screen.queryByText(en.adapterDisconnected)).toBeNull();
  await press('ATI');
  screen.getByText(/^ELM327/);
  // ATSP chooses the protocol of the adapter. Protocol 3 is not the one this car answers on, so
  // the speed stays away until the adapter is set up again.
  await enter('ATSP3');
  const events: string[] = [];
  // Listening starts after the first connection, so a connect event can only come from the one
  // that follows the closing of the screen.
  link.onLinkEvent(({ type }) => events.push(type));
  view.unmount();
  await pass(20_000);
  expect(events).toContain('connect');
  expect(link.getSnapshot()).toMatchObject({ link: 'polling', lastSpeed: { raw: 50 } });
});
