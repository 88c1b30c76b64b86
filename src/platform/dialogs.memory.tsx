import type { AlertButton, AlertOptions } from './dialogs';

export type { AlertButton, AlertOptions };

export interface ShownAlert extends AlertOptions {
  title: string;
  message?: string;
  buttons: AlertButton[];
}

export function showAlert(
  title: string,
  message?: string,
  buttons: AlertButton[] = [{ text: 'OK' }],
  options: AlertOptions = {},
): void {
  fake.alerts.push({ title, message, buttons, ...options });
}

export const AlertHost = () => null;

export const fake = {
  /** Alerts that are still open, the oldest first. */
  alerts: [] as ShownAlert[],
  /** Presses a button of the oldest alert. */
  press(text: string): void {
    const alert = fake.alerts[0];
    const button = alert?.buttons.find(button => button.text === text);
    if (!button) throw new Error(`expected a button "${text}", found ${JSON.stringify(alert ?? 'no alert')}`);
    fake.alerts.shift();
    button.onPress?.();
  },
  /** Leaves the oldest alert without choosing. */
  dismiss(): void {
    if (!fake.alerts[0]?.cancelable) throw new Error('expected an alert that can be left without choosing');
    fake.alerts.shift()?.onDismiss?.();
  },
  reset(): void {
    fake.alerts = [];
  },
};
