// @vitest-environment happy-dom
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { I18nProvider } from '../../i18n/provider';
import { uk } from '../../i18n/strings';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { updates } from '../../platform/updates';
import { fake as script } from '../../platform/updates.memory';
import { idleDriver } from '../../services/updates/testing/idleDriver';
import { getSnoozed, startUpdateCenter } from '../../services/updates/updateCenter';
import { UpdatePrompts } from './UpdatePrompts';

afterEach(cleanup);

test('an update is offered to an idle driver once, and never on the heels of another answer', async () => {
  startUpdateCenter(idleDriver());
  const prompts = (busy: boolean) => (
    <I18nProvider>
      <UpdatePrompts busy={busy} />
    </I18nProvider>
  );
  const { rerender } = render(prompts(true));
  const find = (updateId: string) => {
    script.offer({ updateId, message: null });
    return act(() => updates.fetch());
  };
  const open = () => dialogs.alerts.map(({ title }) => title);
  await find('one');
  expect(open()).toEqual([]);
  rerender(prompts(false));
  expect(open()).toEqual([uk.promptJsTitle]);
  await find('two');
  expect(open()).toHaveLength(1);

  dialogs.press(uk.promptLater);
  expect(Object.keys(getSnoozed())).toEqual(['js:one']);
  expect(open()).toEqual([]);
  rerender(prompts(true));
  rerender(prompts(false));
  expect(open()).toHaveLength(1);
  dialogs.press(uk.promptLater);
  rerender(prompts(true));
  rerender(prompts(false));
  expect(open()).toEqual([]);
});
