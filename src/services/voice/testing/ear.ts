import { basename } from 'node:path';
import { fake } from '../../../platform/sound.memory';
import type { Maneuver } from '../../routing/maneuver';
import type { RouteRig } from '../../routing/testing/routeRig';
import { hushVoice, setVoiceNote } from '../voice';
import { clipSeconds } from './clipFiles';

/** One clip. */
export interface Word {
  id: string;
  /** The turn that it tells, if it tells one, and the plan that leads there. */
  about?: Maneuver;
  planId?: number;
  /** By the rig's clock. */
  saidMs: number;
}

/** Hears what is said along a rig's route. Each clip sounds as long as its file is. */
export class Ear {
  /** All that was said, whether or not it was heard. */
  readonly said: Word[] = [];
  private waiting: Word[] = [];
  private hearing: { word: Word; untilS: number } | null = null;

  constructor(private readonly rig: RouteRig) {
    fake.reset();
    this.hush();
    setVoiceNote(note => this.take(note));
  }

  /** Cuts off what is being said and all that waits behind it. */
  hush(): void {
    hushVoice();
    this.waiting = [];
    this.hearing = null;
  }

  get isHearing(): boolean {
    return this.hearing !== null;
  }

  private take(note: string): void {
    const [, ids] = /^voice say ([^,(]*)/.exec(note) ?? [];
    if (!ids) return;
    const { maneuvers, guidance, planId } = this.rig.snapshot ?? {};
    const saidMs = this.rig.nowMs;
    const words = ids
      .trim()
      .split(' + ')
      .map((id): Word => {
        if (!guidance || !/^(now|then|ahead)/.test(id)) return { id, planId, saidMs };
        const index = id.startsWith('then') ? guidance.thenIndex! : guidance.nextIndex;
        return { id, planId, saidMs, about: maneuvers![index] };
      });
    this.said.push(...words);
    this.waiting.push(...words);
  }

  /** The words that end and begin to sound at this moment. */
  async listen(atS: number): Promise<{ ended?: Word; begun?: Word }> {
    let ended: Word | undefined;
    if (this.hearing && atS >= this.hearing.untilS) {
      ended = this.hearing.word;
      this.hearing = null;
      fake.finishClips();
    }
    // The queue goes on in steps of its own.
    await new Promise(setImmediate);
    const [clip, another] = fake.sounding().map(String);
    if (another) throw new Error(`${another} sounds over ${clip}`);
    if (!clip || this.hearing) return { ended };
    const id = basename(clip, '.mp3');
    const place = this.waiting.findIndex(word => word.id === id);
    const begun = place < 0 ? { id, saidMs: this.rig.nowMs } : this.waiting.splice(0, place + 1).at(-1)!;
    this.hearing = { word: begun, untilS: atS + clipSeconds(clip) };
    return { ended, begun };
  }
}
