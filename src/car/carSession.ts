import type { Unsubscribe } from '../platform/emitter';
import { CarActions } from './carActions';
import { CarMirror } from './carMirror';
import { CarNotices } from './carNotices';
import { type CarSessionDeps, SessionNotes } from './carSessionDeps';

/** Mirrors the drive to a car's screen and does what the driver asks for there, until the screen goes away. */
export function runCarSession(deps: CarSessionDeps): Promise<void> {
  return new Promise(resolve => {
    new CarSession(deps, resolve).begin();
  });
}

class CarSession {
  private readonly notes: SessionNotes;
  private readonly mirror: CarMirror;
  private readonly notices: CarNotices;
  private readonly actions: CarActions;
  private readonly releases: Unsubscribe[] = [];
  private hasEnded = false;

  constructor(
    private readonly deps: CarSessionDeps,
    private readonly onEnd: () => void,
  ) {
    this.notes = new SessionNotes(deps);
    this.mirror = new CarMirror(deps, this.notes);
    this.notices = new CarNotices(deps, this.notes);
    this.actions = new CarActions(deps, this.notes, {
      hasEnded: () => this.hasEnded,
      end: () => this.end(),
      askLocated: this.notices.askLocated,
      takeNotes: () => this.takeNotes(),
    });
  }

  begin(): void {
    const { deps, mirror, notices, actions } = this;
    const { native, testDrive } = deps;
    this.notes.write(' connected');
    deps.setCarScreen(true);
    deps.connect();
    this.listen();

    this.takeNotes();
    mirror.sendPlaces();
    mirror.sendVoice();
    mirror.sendSpeed();
    mirror.followRoute();
    notices.send();
    notices.askLocated();
    actions.takeRequest();
    if (native.isTestDrive?.()) testDrive.start();
    if (!native.isConnected()) this.end();
  }

  private listen(): void {
    const { deps, mirror, notices, releases } = this;
    const { native, speed, voice } = deps;
    const subscription = native.addListener('onCarAction', this.actions.handle);
    releases.push(
      () => subscription.remove(),
      voice.claim(),
      deps.routes.subscribe(mirror.followRoute),
      deps.places.subscribe(mirror.sendPlaces),
      voice.subscribe(mirror.sendVoice),
      deps.held.subscribe(notices.send),
      deps.map.subscribe(notices.send),
      deps.subscribeLanguage(this.refreshWords),
      deps.subscribePhoneInFront(() => {
        this.refreshWords();
        notices.askIfRefused();
      }),
      notices.end,
      () => deps.testDrive.stop(),
    );
    if (native.setSpeed) releases.push(speed.retain(), speed.subscribe(mirror.sendSpeed));
  }

  private readonly refreshWords = (): void => {
    this.mirror.followRoute();
    this.notices.send();
    this.mirror.sendSpeed();
  };

  /** Writes down what the car's side has noted since it was last asked. */
  private takeNotes(): void {
    const answer = this.deps.native.takeNotes().then(notes => {
      for (const { text, problem } of notes) {
        this.notes.write(`: ${text}`);
        if (problem) this.deps.report(`${this.deps.name}: ${text}`);
      }
    });
    this.notes.watch(answer, 'notes not taken: ');
  }

  private end(): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    for (const release of this.releases) release();
    this.deps.setCarScreen(false);
    this.notes.write(' disconnected');
    this.onEnd();
  }
}
