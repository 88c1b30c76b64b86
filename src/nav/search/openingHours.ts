import { WEEK_MIN } from './searchFormat';

export interface OpenState {
  open: boolean;
  /** The minute of the week at which that changes; null when it never does. It may be the end of the week. */
  until: number | null;
}

/** Minutes since Monday 00:00 in the phone's own time. */
export function weekMinute(date: Date): number {
  return ((date.getDay() + 6) % 7) * 1440 + date.getHours() * 60 + date.getMinutes();
}

/** Whether a place is open, by its opening and closing minutes of the week in turn. */
export function openAt(hours: readonly number[], minute: number): OpenState {
  if (hours.length === 0) return { open: false, until: null };
  for (let i = 0; i < hours.length; i += 2) {
    const [opens, closes] = [hours[i], hours[i + 1]];
    if (minute < opens) return { open: false, until: opens };
    if (minute >= closes) continue;
    if (opens === 0 && closes === WEEK_MIN) return { open: true, until: null };
    // Who is open at midnight on Sunday stays open as long as on Monday morning.
    return { open: true, until: closes === WEEK_MIN && hours[0] === 0 ? hours[1] : closes };
  }
  return { open: false, until: hours[0] };
}
