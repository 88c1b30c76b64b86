import type { Events } from './events';

export interface CarAction {
  action:
    | 'end-route'
    | 'go'
    | 'choose-alternative'
    | 'search'
    | 'request'
    | 'confirm-held'
    | 'cancel-held'
    | 'toggle-voice'
    | 'permission'
    | 'notes'
    | 'test-drive'
    | 'session-ended';
  id?: string;
  index?: number;
  text?: string;
}

export interface CarMapGesture {
  kind: 'scroll' | 'fling' | 'scale' | 'zoom' | 'click' | 'recentre';
  /** Points. */
  dx?: number;
  dy?: number;
  /** Points per second. */
  vx?: number;
  vy?: number;
  factor?: number;
  /** Zoom levels. */
  by?: number;
  /** Below 0: no focus. */
  x?: number;
  y?: number;
}

export type CarLabels = Record<
  | 'endRoute'
  | 'destinations'
  | 'saved'
  | 'recent'
  | 'noDestinations'
  | 'search'
  | 'searchHint'
  | 'noResults'
  | 'checkPhone'
  | 'notification'
  | 'routes'
  | 'thisRoute'
  | 'cancel'
  | 'close',
  string
>;

/** "km1": kilometres with one decimal. */
export type CarUnit = 'm' | 'km1' | 'km';

export interface CarRouteRecord {
  status: 'planning' | 'active' | 'arrived' | 'failed';
  message: string | null;
  replanning: boolean;
  quiet: boolean;
  atStop: boolean;
  destinationName: string;
  destinationLat: number;
  destinationLon: number;
  remainingM: number;
  remainingS: number;
  remainingShown: number;
  remainingUnit: CarUnit;
  title: string;
  detail: string;
  steps: CarStep[];
  alternatives: { index: number; title: string; detail: string }[];
  stops: {
    name: string;
    remainingM: number;
    remainingS: number;
    remainingShown: number;
    remainingUnit: CarUnit;
  }[];
}

export interface CarStep {
  id: string;
  /** A maneuver, "stop-left" or "stop-right". */
  kind: string;
  exit: number | null;
  instruction: string;
  distanceM: number;
  timeS: number;
  shownDistance: number;
  shownUnit: CarUnit;
  distanceText: string;
}

export interface CarSpeedRecord {
  speedKph: number | null;
  limitKph: number | null;
  over: boolean;
  unit: string;
  camera: null | {
    id: string | number;
    title: string;
    line: string | null;
    limitKph: number | null;
    slowDown: boolean;
    /** 0 to 1. */
    progress: number;
  };
}

export interface CarNotice {
  kind: 'no-map' | 'location' | 'held-route';
  title: string;
  text: string;
  action: string;
}

export interface CarPlaceItem {
  id: string;
  title: string;
  detail: string | null;
  kind: 'home' | 'work' | 'favorite' | 'recent' | 'result';
}

export interface CarSearchRecord {
  query: string;
  results: CarPlaceItem[];
}

export interface CarScreenEvents {
  onCarAction: CarAction;
  onMapGesture: CarMapGesture;
  onConnect: Record<string, never>;
}

/**
 * The car's own display. Each record replaces the one before; all are plain JSON with finished texts, so any
 * window can show them. Callers wait for no promise and only note a rejection.
 */
export interface CarScreen extends Events<CarScreenEvents> {
  setLabels(labels: CarLabels): Promise<void>;
  setRoute(route: CarRouteRecord | null): Promise<void>;
  setSpeed?(speed: CarSpeedRecord): Promise<void>;
  setNotice(notice: CarNotice | null): Promise<void>;
  setPlaces(places: CarPlaceItem[]): Promise<void>;
  setSearch(search: CarSearchRecord): Promise<void>;
  /** Null: volume 0. */
  setVoiceMuted(muted: boolean | null): Promise<void>;
  openSearch(query: string): Promise<void>;
  showMap(): Promise<void>;
  /** Each handed over once. */
  takeNotes(): Promise<{ text: string; problem: boolean }[]>;
  /** A place asked for; once. */
  takeRequest(): Promise<{ navigate: boolean; uri: string } | null>;
  isConnected(): boolean;
  isTestDrive?(): boolean;
  setRecentre?(show: boolean): Promise<void>;
}
