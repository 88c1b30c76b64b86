import { type CarWindow, openCarWindow } from '../carWindow';
import { runTask, type ShownComponent, showComponent } from '../tasks';
import type {
  CarAction,
  CarLabels,
  CarMapGesture,
  CarNotice,
  CarPlaceItem,
  CarRouteRecord,
  CarScreen,
  CarScreenEvents,
  CarSearchRecord,
  CarSpeedRecord,
} from './carScreenTypes';
import { createEvents } from './events';

export type CarKind = 'androidAuto' | 'carPlay';

/** What the session has shown so far. */
export interface CarShown {
  /** Null until a session runs. */
  labels: CarLabels | null;
  route: CarRouteRecord | null;
  speed: CarSpeedRecord | null;
  notice: CarNotice | null;
  places: CarPlaceItem[];
  search: CarSearchRecord | null;
  /** Null: volume 0. */
  voiceMuted: boolean | null;
  recentre: boolean;
  /** What the driver looks at. */
  page: 'map' | 'search' | 'places' | 'routes';
  /** What the search began with. */
  query: string;
}

/** What the component "CarHeadUnit" gets. All functions stay the same. */
export interface CarHeadUnitProps {
  kind: CarKind;
  shown: CarShown;
  act(action: CarAction): void;
  gesture(gesture: CarMapGesture): void;
  /** As another app of the car would ask for a place. */
  ask(uri: string): void;
  show(change: Partial<CarShown>): void;
}

const NOTHING: CarShown = {
  labels: null,
  route: null,
  speed: null,
  notice: null,
  places: [],
  search: null,
  voiceMuted: null,
  recentre: false,
  page: 'map',
  query: '',
};

const SIZE = { width: 1280, height: 720 };

/** Plays a car's screen in a second window of the app. */
export class CarStandIn implements CarScreen {
  private readonly events = createEvents<CarScreenEvents>();
  private window: CarWindow | null = null;
  private view: ShownComponent | null = null;
  private props: CarHeadUnitProps;
  private request: { navigate: boolean; uri: string } | null = null;

  constructor(private readonly kind: CarKind) {
    this.props = {
      kind,
      shown: NOTHING,
      act: action => this.events.emit('onCarAction', action),
      gesture: gesture => this.events.emit('onMapGesture', gesture),
      ask: uri => {
        this.request = { navigate: true, uri };
        this.events.emit('onCarAction', { action: 'request' });
      },
      show: change => this.show(change),
    };
  }

  /** Connects the car, which stays connected until the window closes. */
  open(): void {
    if (this.window || !openCarWindow) return;
    const title = this.kind === 'carPlay' ? 'CarPlay' : 'Android Auto';
    const car = openCarWindow({ title, ...SIZE });
    this.window = car;
    this.props = { ...this.props, shown: NOTHING };
    const view = showComponent('CarHeadUnit', car.host, this.props);
    this.view = view;
    car.onClosed(() => {
      this.window = null;
      this.view = null;
      this.request = null;
      view.remove();
      this.events.emit('onCarAction', { action: 'session-ended' });
    });
    if (this.kind === 'carPlay') this.events.emit('onConnect', {});
    else
      runTask('ZelCarSession').catch(error => console.error('the session on the car screen failed', error));
  }

  close(): void {
    this.window?.close();
  }

  readonly addListener = this.events.addListener;
  readonly isConnected = () => this.window !== null;
  readonly setLabels = (labels: CarLabels) => this.show({ labels });
  readonly setRoute = (route: CarRouteRecord | null) => {
    const { page } = this.props.shown;
    return this.show({ route, page: route || page !== 'routes' ? page : 'map' });
  };
  readonly setSpeed = (speed: CarSpeedRecord) => this.show({ speed });
  readonly setNotice = (notice: CarNotice | null) => this.show({ notice });
  readonly setPlaces = (places: CarPlaceItem[]) => this.show({ places });
  readonly setSearch = (search: CarSearchRecord) => this.show({ search });
  readonly setVoiceMuted = (voiceMuted: boolean | null) => this.show({ voiceMuted });
  readonly setRecentre = (recentre: boolean) => this.show({ recentre });
  /** The results for it were set just before. */
  readonly openSearch = (query: string) => this.show({ page: 'search', query });
  readonly showMap = () => this.show({ page: 'map' });
  readonly takeNotes = async () => [];

  readonly takeRequest = async () => {
    const { request } = this;
    this.request = null;
    return request;
  };

  private async show(change: Partial<CarShown>): Promise<void> {
    this.props = { ...this.props, shown: { ...this.props.shown, ...change } };
    this.view?.update(this.props);
  }
}
