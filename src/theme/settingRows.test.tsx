// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { I18nProvider } from '../i18n/provider';
import { CycleRow } from './settingRows';

// Otherwise an earlier case's button would still be on the page, and getByRole fails on more than
// one.
afterEach(cleanup);

// A step to the neighbour, the wrap from the end, and 7, which isn't among the options.
test.each([
  [2, 5],
  [10, 2],
  [7, 2],
])('a press leads from %d to %d', (value, next) => {
  const chosen: number[] = [];
  render(
    <I18nProvider>
      <CycleRow
        labelKey="tripStorageLimit"
        value={value}
        options={[2, 5, 10]}
        format={gb => `${gb} GB`}
        onChange={gb => chosen.push(gb)}
      />
    </I18nProvider>,
  );
  screen.getByText(`${value} GB ›`);
  fireEvent.click(screen.getByRole('button'));
  expect(chosen).toEqual([next]);
});
