import { LANGUAGES, type Language } from '../../../i18n/languages';
import { reasonOf } from '../../../platform/errors';
import { hasVoice, type SpeechOptions, setAudioMode, stopSpeaking } from '../../../platform/sound';
import type { VoicePhrase } from '../phrases';
import { canPlayGuidance, canPlayOnSpeaker, currentAudioOutput, isOffPhone } from '../speakers';
import { type NativeChannel, playNatively } from './nativePlayback';
import { playInPlayer } from './playerPlayback';
import { sayWithSystemVoice } from './systemVoice';
import { type Clip, NOTHING_SOUNDS, type SoundClip, type Turn } from './turn';

export type VoiceName = 'female' | 'male';

/** What comes with the app. */
export interface PackagedSounds {
  /** By language, voice and the id of the phrase. */
  voices: Record<Language, Record<VoiceName, Readonly<Partial<Record<string, Clip>>>>>;
  /** The voices are synthetic ones: the device's own sounds better. */
  areStandIns: boolean;
  speedWarning: Clip;
  /** Silence for as long as a Bluetooth device takes to wake up. */
  leadIn: Clip;
}

interface Entry {
  clips: SoundClip[];
  /** Said by the system voice; the clips are then only for when it fails. */
  speech?: string;
  language: SpeechOptions['language'];
  gain?: number;
  onSpeaker?: boolean;
}

/** Cuts the caller's own words off, whether they sound or still wait. */
export type Silence = () => void;

/** A lead-in that doesn't end must not make what follows late. */
const LEAD_IN_MS = 1500;

/** All that the app says and sounds while guiding, one after the other. Its functions stand alone. */
export class VoiceQueue {
  private waiting: Entry[] = [];
  /** Null while all is silent. */
  private turn: Turn | null = null;
  /** What the turn plays; null during its lead-in. */
  private playing: Entry | null = null;
  private audioMode: Promise<void> | null = null;
  private noteSink: (text: string) => void = () => {};
  private gain = 1;
  private voice: VoiceName = 'female';
  private isGuidance = false;

  constructor(private readonly sounds: PackagedSounds) {}

  /** Says the phrases of one sentence. What it answers with cuts them off, and nothing else. */
  readonly sayPhrases = (phrases: readonly VoicePhrase[], language: Language, gain?: number): Silence => {
    const sentence = this.say(phrases, language, { gain });
    return () => this.cutOff(sentence);
  };

  /** Says them on the phone's own speaker, wherever other sound goes, if the phone can do that. */
  readonly sayOnSpeaker = (phrases: readonly VoicePhrase[], language: Language): void => {
    this.say(phrases, language, { onSpeaker: canPlayOnSpeaker });
  };

  /** Sounds the chime before all that waits; the text is said where it can't be played. */
  readonly playSpeedWarning = (text: string, language: Language): void => {
    const chime = { id: 'speed-warning', text, clip: this.sounds.speedWarning };
    const ahead = this.turn ? ', ahead of what waits' : '';
    this.add(
      [{ clips: [chime], language: LANGUAGES[language].speechTag }],
      `voice chime speed-warning${ahead}`,
      true,
    );
  };

  /** Silence, at once: what sounds stops and what waits is forgotten. */
  readonly hushVoice = (): void => {
    const { turn } = this;
    this.waiting = [];
    this.turn = null;
    if (turn) {
      turn.isHushed = true;
      turn.stop();
    }
    stopSpeaking();
  };

  readonly setVoiceNote = (sink: (text: string) => void): void => {
    this.noteSink = sink;
  };

  readonly setVoiceName = (name: VoiceName): void => {
    this.voice = name;
  };

  /** The gain of all that brings none of its own. */
  readonly setVoiceVolume = (gain: number): void => {
    this.gain = Math.min(1, Math.max(0, gain));
  };

  /** Plays clips as navigation prompts, which cars treat as such, if the phone can do that. */
  readonly setVoiceAsGuidance = (on: boolean): void => {
    this.isGuidance = on && canPlayGuidance;
  };

  private say(
    phrases: readonly VoicePhrase[],
    language: Language,
    { gain, onSpeaker = false }: Pick<Entry, 'gain' | 'onSpeaker'>,
  ): Entry[] {
    const tag = LANGUAGES[language].speechTag;
    const recorded = this.sounds.voices[language][this.voice];
    const clips = phrases.flatMap(phrase => {
      const clip = recorded[phrase.id];
      return clip ? [{ ...phrase, clip }] : [];
    });
    const areAllRecorded = clips.length === phrases.length;
    const bySystem = !areAllRecorded || (this.sounds.areStandIns && hasVoice(tag));
    const entries: Entry[] = bySystem
      ? [
          {
            speech: phrases.map(({ text }) => text).join(', '),
            clips: areAllRecorded ? clips : [],
            language: tag,
            gain,
          },
        ]
      : clips.map(clip => ({ clips: [clip], language: tag, gain, onSpeaker }));

    const details = bySystem
      ? ['system voice']
      : [this.voice === 'male' && 'male', onSpeaker && 'phone speaker'].filter(Boolean);
    const detail = details.length > 0 ? ` (${details.join(', ')})` : '';
    const behind = this.turn ? `, after ${this.waiting.length} waiting` : '';
    this.add(entries, `voice say ${phrases.map(({ id }) => id).join(' + ')}${detail}${behind}`);
    return entries;
  }

  private cutOff(sentence: readonly Entry[]): void {
    const others = this.waiting.filter(entry => !sentence.includes(entry));
    const isHeard = this.playing ? sentence.includes(this.playing) : others.length === 0;
    if (isHeard) this.hushVoice();
    this.waiting = others;
    if (isHeard && others.length > 0) this.beginTurn(false);
  }

  private add(entries: Entry[], note: string, isUrgent = false): void {
    const needsLeadIn = !this.turn && !entries[0]?.onSpeaker && !this.isGuidance && mayWakeDevice();
    if (isUrgent) this.waiting.unshift(...entries);
    else this.waiting.push(...entries);
    this.note(needsLeadIn ? `${note}, after a lead-in` : note);
    if (!this.turn) this.beginTurn(needsLeadIn);
  }

  private beginTurn(needsLeadIn: boolean): void {
    const turn: Turn = {
      gain: this.gain,
      isHushed: false,
      stop: NOTHING_SOUNDS,
      note: text => turn.isHushed || this.note(text),
    };
    this.turn = turn;
    this.playing = null;
    this.playAll(turn, needsLeadIn);
  }

  /** Plays until nothing waits. A hush ends it for good: what is said afterwards has a turn of its own. */
  private async playAll(turn: Turn, needsLeadIn: boolean): Promise<void> {
    if (needsLeadIn) await this.playLeadIn(turn);
    while (!turn.isHushed) {
      const entry = this.waiting.shift();
      if (!entry) {
        this.turn = null;
        return;
      }
      this.playing = entry;
      turn.gain = entry.gain ?? this.gain;
      await this.play(entry, turn);
    }
  }

  private async playLeadIn(turn: Turn): Promise<void> {
    const leadIn = { id: 'lead-in', text: '', clip: this.sounds.leadIn };
    await this.setMode(turn);
    if (turn.isHushed) return;
    const problem = await playInPlayer(leadIn, turn, LEAD_IN_MS);
    if (problem) turn.note(`voice lead-in ${problem}`);
  }

  private async play({ clips, speech, language, onSpeaker }: Entry, turn: Turn): Promise<void> {
    if (speech !== undefined && (await sayWithSystemVoice(speech, language, turn))) return;
    for (const clip of clips) {
      if (turn.isHushed) return;
      const problem = await this.playClip(clip, turn, onSpeaker);
      if (problem === null || turn.isHushed) continue;
      // Something else may have taken the sound over.
      this.audioMode = null;
      if (speech !== undefined) return turn.note(`voice clip ${clip.id} ${problem}`);
      turn.note(`voice clip ${clip.id} ${problem}: system voice instead`);
      await sayWithSystemVoice(clip.text, language, turn);
    }
  }

  /** Answers with null once the clip was heard, else with the reason. */
  private async playClip(clip: SoundClip, turn: Turn, onSpeaker = false): Promise<string | null> {
    const channel: NativeChannel | null = onSpeaker ? 'speaker' : this.isGuidance ? 'guidance' : null;
    if (channel && (await playNatively(clip, channel, turn))) return null;
    if (!turn.isHushed) await this.setMode(turn);
    return turn.isHushed ? null : playInPlayer(clip, turn);
  }

  private setMode(turn: Turn): Promise<void> {
    this.audioMode ??= setAudioMode({
      playsInSilentMode: true,
      ducksOthers: true,
      playsInBackground: true,
    }).catch(error => turn.note(`voice: audio mode not set: ${reasonOf(error)}`));
    return this.audioMode;
  }

  private note(text: string): void {
    try {
      this.noteSink(text);
    } catch (error) {
      // Guidance goes on without its notes.
      console.warn('voice note lost', error);
    }
  }
}

/** A device off the phone may sleep, and then loses the first word. */
function mayWakeDevice(): boolean {
  const output = currentAudioOutput();
  return output === null || isOffPhone(output);
}
