import { LocalFrame } from '../../geo/frame';
import { TiledRoadGraph } from '../graph/roadGraph';
import type { MapMatchConfig } from '../particles/mapMatchConfig';
import { errorText } from './errorText';
import { type ByteReader, fileByteSource } from './fileSource';
import { LocalNavigatorHost } from './localHost';
import type { MatcherTimes, RoadGraphEntry } from './navigatorHost';
import { unpackInputs } from './packedInputs';
import type { AppliedFix, NavMessage, NavReply, RoadGraphRequest } from './protocol';
import { snapshotOf } from './snapshot';

interface OpenGraph extends RoadGraphEntry {
  close(): void;
}

/** The worker's end: runs a navigator and answers the messages of the main runtime. */
export class NavigatorRemote {
  private readonly host = new LocalNavigatorHost({ error: text => this.errors.push(text) });
  private navId = 0;
  /** Of all inputs ever fed: the time for which trust is told. */
  private newestUs = Number.NEGATIVE_INFINITY;
  private graph: OpenGraph | null = null;
  private times: MatcherTimes = { updateTimes: [], startTimes: [] };
  private errors: string[] = [];

  constructor(private readonly options: { bytes: ByteReader; reply(reply: NavReply): void }) {}

  receive(message: NavMessage): void {
    const id = 'id' in message ? message.id : 0;
    let answer: Pick<NavReply, 'answer' | 'fixes'> = {};
    try {
      answer = this.handle(message);
    } catch (error) {
      this.errors.push(errorText(error));
    }
    if (id > 0 || this.errors.length > 0)
      this.reply(id, answer, message.kind === 'feed' && message.particles);
  }

  private handle(message: NavMessage): Pick<NavReply, 'answer' | 'fixes'> {
    const { host } = this;
    let answer = false;
    const keep = (yes: boolean) => {
      answer = yes;
    };
    switch (message.kind) {
      case 'create':
        this.gatherTimes();
        this.navId = message.navId;
        host.create(message.config, message.engine);
        return {};
      case 'drop':
        host.drop();
        return {};
      case 'roadGraph':
        this.setRoadGraph(message.graph, message.config);
        return {};
      case 'engine':
        host.setEngine(message.state);
        return {};
      case 'wheelYaw':
        host.setWheelYaw(message.on, message.exact);
        return {};
      case 'wheels':
        host.addWheels(message.sample);
        return {};
      case 'speedScalePrior':
        host.setSpeedScalePrior(message.ks, message.ksVar);
        return {};
      case 'position':
        host.setPosition(message.position);
        return {};
      case 'seedWheelYaw':
        host.seedWheelYaw(message.start, keep);
        return { answer };
      case 'startFromPose':
        host.startFromPose(message.pose, keep);
        return { answer };
      case 'answerPose':
        host.answerPose(message.here, keep);
        return { answer };
      case 'feed': {
        const inputs = unpackInputs(message.packed);
        for (const { tUs } of inputs) this.newestUs = Math.max(this.newestUs, tUs);
        const fixes: AppliedFix[] = [];
        host.feed(
          inputs,
          (...fix) => fixes.push(fix),
          () => {},
        );
        return { fixes };
      }
    }
  }

  private setRoadGraph(request: RoadGraphRequest | null, config?: Partial<MapMatchConfig>): void {
    this.gatherTimes();
    if (this.graph && this.graph.key !== request?.key) {
      this.graph.close();
      this.graph = null;
    }
    try {
      // Roads already open stay open, with the tiles read so far, for a new navigator.
      if (request) this.graph ??= this.open(request);
    } finally {
      // Also after a failure: the navigator must not go on with a file that is closed.
      this.host.setRoadGraph(this.graph, config);
    }
  }

  private open({ key, path, centre }: RoadGraphRequest): OpenGraph {
    const source = fileByteSource(this.options.bytes, path);
    try {
      const graph = new TiledRoadGraph(source, new LocalFrame(centre));
      return { key, graph, close: () => source.close() };
    } catch (error) {
      source.close();
      throw error;
    }
  }

  private reply(id: number, answer: Pick<NavReply, 'answer' | 'fixes'>, withParticles: boolean): void {
    const { host, navId } = this;
    const snapshot = host.nav && snapshotOf(host.nav, this.newestUs, withParticles);
    this.gatherTimes();
    const { updateTimes, startTimes } = this.times;
    const wheels = { turnsUs: host.wheelTurnsUs, calibration: host.wheelYaw };
    const reply: NavReply = { id, navId, snapshot, wheels, updateTimes, startTimes };
    if (answer.answer !== undefined) reply.answer = answer.answer;
    if (answer.fixes) reply.fixes = answer.fixes;
    if (this.errors.length > 0) reply.error = this.errors.join('\n');
    this.errors = [];
    this.times = { updateTimes: [], startTimes: [] };
    this.options.reply(reply);
  }

  /** Takes the matcher's durations over, before it goes or is read again. */
  private gatherTimes(): void {
    const matcher = this.host.nav?.mapMatcher;
    if (!matcher) return;
    this.times.updateTimes.push(...matcher.updateTimes.splice(0));
    this.times.startTimes.push(...matcher.startTimes.splice(0));
  }
}
