import { expect, test } from 'vitest';
import type { TrustState } from '../../nav/mapmatch/integrity/judge';
import type { AdapterStatus } from '../../services/navigation/adapterStatus';
import type { ShownPosition } from '../../services/position/shownPosition';
import { trustAlertText } from './trustTexts';

test.each<[TrustState, approximate: boolean, AdapterStatus, alert: string | null]>([
  ['TRUSTED', false, 'off', null],
  ['UNTRUSTED', false, 'searching', 'alertSpoof alertPhoneOnly'],
  ['NO_FIX', true, 'off', 'alertApprox alertPhoneOnly'],
  ['NO_FIX', false, 'on', 'alertNoFix'],
  ['REACQUIRING', false, 'off', 'alertReacq'],
])('the alert for %s (approximate: %s) with the adapter %s', (trust, approximate, adapter, alert) => {
  const nav = { trust, approximate, adapter };
  expect(trustAlertText({ ...nav, position: {} as ShownPosition }, key => key)).toBe(alert);
  expect(trustAlertText({ ...nav, position: null }, key => key)).toBeNull();
});
