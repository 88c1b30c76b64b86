import type { Events } from './events';

export interface SharedFix {
  lat: number;
  lon: number;
  accuracyM: number;
  speedMps?: number;
  /** 0 to 2π. */
  courseRad?: number;
  courseAccRad?: number;
}

export interface ShareSetup {
  developerOptions: boolean;
  /** This app is the one that may set the phone's position. */
  mockLocationApp: boolean;
  playServices: boolean;
  /** Package names of other navigation apps. */
  navigators: string[];
}

/** Gives the app's position to the phone's other apps. */
export interface PositionShare
  extends Events<{
    /** The code "gps-failed" ends only `takeGps`. */
    onShareError: { code: string; message: string };
  }> {
  /** May throw. */
  setup(): ShareSetup;
  /** Rejects with { code?, message }. */
  start(): Promise<void>;
  /** Ends the sharing, and `takeGps` too. */
  stop(): Promise<void>;
  publish(fix: SharedFix): boolean;
  /** An error text, or null. */
  takeGps?(on: boolean): string | null;
  readBack(): Promise<{ lat: number; lon: number; mock: boolean; atMs: number } | null>;
  openApp(packageName: string): void;
}

/** No page can set the phone's position. */
export const positionShare: PositionShare | null = null;
