import { useEffect, useRef, useSyncExternalStore } from 'react';
import { Emitter } from './emitter';
import { markNew } from './touches';

export interface AlertButton {
  text: string;
  style?: 'cancel' | 'destructive';
  onPress?(): void;
}

export interface AlertOptions {
  /** The user may leave without choosing. */
  cancelable?: boolean;
  onDismiss?(): void;
}

interface Alert extends AlertOptions {
  title: string;
  message?: string;
  buttons: AlertButton[];
}

const changed = new Emitter();
let waiting: readonly Alert[] = [];

/** Shows a dialog after those that were asked for before it. One button's action or `onDismiss` runs, once. */
export function showAlert(
  title: string,
  message?: string,
  buttons: AlertButton[] = [{ text: 'OK' }],
  options: AlertOptions = {},
): void {
  const shown = buttons.length > 0 ? buttons : [{ text: 'OK' }];
  waiting = [...waiting, { title, message, buttons: shown, ...options }];
  changed.emit();
}

const firstAlert = () => waiting[0] ?? null;

/** Stands once in the root layout and shows the alerts over everything. */
export function AlertHost() {
  const alert = useSyncExternalStore(changed.on, firstAlert);
  if (!alert) return null;
  const close = (action?: () => void) => {
    if (waiting[0] !== alert) return;
    waiting = waiting.slice(1);
    changed.emit();
    action?.();
  };
  return <AlertDialog key={keyOf(alert)} alert={alert} close={close} />;
}

const keys = new WeakMap<Alert, number>();
let lastKey = 0;

function keyOf(alert: Alert): number {
  if (!keys.has(alert)) keys.set(alert, ++lastKey);
  return keys.get(alert)!;
}

function AlertDialog({ alert, close }: { alert: Alert; close(action?: () => void): void }) {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    dialog.current?.showModal();
    // A tap beside it is an answer, too.
    if (dialog.current) markNew(dialog.current);
  }, []);

  const dismiss = () => {
    if (alert.cancelable) close(alert.onDismiss);
    // The back key closes any dialog in the end, asked or not.
    else if (!dialog.current?.open) dialog.current?.showModal();
  };

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the browser's own key for it raises "cancel"
    <dialog
      ref={dialog}
      className="alert"
      aria-labelledby="alert-title"
      onCancel={event => {
        event.preventDefault();
        dismiss();
      }}
      onClose={dismiss}
      onClick={event => {
        if (event.target === dialog.current) dismiss();
      }}
    >
      <style>{STYLE}</style>
      <div>
        <h1 id="alert-title">{alert.title}</h1>
        {alert.message ? <p>{alert.message}</p> : null}
        <menu className={alert.buttons.length > 2 ? 'tall' : undefined}>
          {alert.buttons.map(({ text, style, onPress }) => (
            <button key={text} type="button" className={style} onClick={() => close(onPress)}>
              {text}
            </button>
          ))}
        </menu>
      </div>
    </dialog>
  );
}

// Lengths of text count in --pt, a point at the user's text size.
const STYLE = `
.alert { --pt: calc(env(preferred-text-scale, 1) * 1rem / 16); width: min(320 * var(--pt), 100vw - 48px);
  max-height: calc(100dvh - 48px); box-sizing: border-box; margin: auto; padding: 0; border: 0; border-radius: 24px;
  font: 400 calc(15 * var(--pt))/1.4 Onest_400Regular, system-ui, sans-serif;
  color: light-dark(#1d1c1a, #f2f0ec); background: light-dark(#fff, #232220); box-shadow: 0 12px 40px rgb(0 0 0 / 0.3);
  overscroll-behavior: contain; }
.alert[open] { animation: alert-in 160ms cubic-bezier(0.33, 1, 0.68, 1); }
.alert::backdrop { background: rgb(0 0 0 / 0.45); }
.alert > div { padding: 24px 20px 16px; }
.alert h1 { margin: 0; font: 600 calc(18 * var(--pt))/1.3 Onest_600SemiBold, system-ui, sans-serif;
  text-wrap: balance; overflow-wrap: anywhere; }
.alert p { margin: 8px 0 0; color: light-dark(#6b675f, #a6a29b); white-space: pre-line; overflow-wrap: anywhere; }
.alert menu { display: flex; flex-wrap: wrap; gap: 8px; margin: 20px 0 0; padding: 0; }
.alert menu.tall { flex-direction: column; }
.alert button { flex: 1; min-height: 46px; padding: 8px 12px; border: 0; border-radius: 23px; cursor: pointer;
  font: 600 calc(15 * var(--pt))/1.25 Onest_600SemiBold, system-ui, sans-serif; color: light-dark(#fff, #0e1220);
  background: light-dark(#4371b7, #90baf1); }
.alert button.cancel { color: inherit; background: light-dark(#e8e6e0, #2c2b29); }
.alert button.destructive { color: light-dark(#fff, #0b0d0e); background: light-dark(#bc4a3f, #ed8c80); }
.alert button:active { opacity: 0.6; }
.alert button:focus-visible { outline: 2px solid light-dark(#4371b7, #90baf1); outline-offset: 2px; }
@keyframes alert-in { from { opacity: 0; transform: scale(0.94); } }
@media (prefers-reduced-motion: reduce) { .alert[open] { animation: none; } }
`;
