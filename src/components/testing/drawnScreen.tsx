/*
 * Draws screens for tests inside the language and position providers, over an emulated phone whose
 * clock is faked. A test calls newDrawingPhone first, then openScreen, and moves time on with
 * pass, which press also uses after its click.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import type { ComponentType } from 'react';
import { vi } from 'vitest';
import { languagePreference } from '../../i18n/language';
import { I18nProvider } from '../../i18n/provider';
import { fake as dialogs } from '../../platform/dialogs.memory';
import { fake as screens } from '../../platform/screens.memory';
import { PositionProvider } from '../../providers/position';
import { newPhone } from '../../services/runtime/testing/emulatedDevice';

/** A new phone in English, whose time passes with `pass` alone. */
export function newDrawingPhone(): void {
  // Comes first, so that timers set while the phone is made belong to the faked clock.
  vi.useFakeTimers();
  newPhone();
  screens.reset();
  dialogs.reset();
  languagePreference.set('en');
}

/** Draws a screen over the app's real services. */
export async function openScreen(Screen: ComponentType, params: Record<string, string> = {}) {
  screens.setParams(params);
  const view = render(
    <I18nProvider>
      <PositionProvider>
        <Screen />
      </PositionProvider>
    </I18nProvider>,
  );
  // Lets early timers and promises settle before the test looks.
  await pass(100);
  return view;
}

export const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

/**
 * Gives null for a missing button, so a test can check its absence; press throws instead.
 */
export const button = (name: string | RegExp) => screen.queryByRole('button', { name });

export async function press(name: string | RegExp): Promise<void> {
  fireEvent.click(screen.getByRole('button', { name }));
  await pass(100);
}
