// A provider-voice player on a fake graph, set up as a live session does it, with the test as its provider.
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { IntegratedSentencePlayer } from '../integrated/integrated-sentence-player.ts';
import type {
  IntegratedPlayerCallbacks,
  IntegratedSentencePlayerConfig,
  TextUnit,
} from '../integrated/player-options.ts';
import { CallbackRecord } from './callback-record.ts';
import { FakeAudioGraph } from './fake-audio-graph.ts';
import { liveProviderVoice } from './provider-voice-settings.ts';

export const RATE = 24_000;
export const level = (value: number, durationMs: number) => new Int16Array((durationMs * RATE) / 1000).fill(value);

/** A sentence is named by one letter, which is its item, its unit and the value of all its samples. */
export class IntegratedRig extends CallbackRecord<IntegratedPlayerCallbacks> {
  readonly clock = new ManualClock();
  readonly graph = new FakeAudioGraph(this.clock);
  readonly player: IntegratedSentencePlayer;
  #letter = '?';

  constructor(config: Partial<IntegratedSentencePlayerConfig> = {}, own: Partial<IntegratedPlayerCallbacks> = {}) {
    super();
    this.player = new IntegratedSentencePlayer(this.recording(own), {
      ...liveProviderVoice,
      audioContext: this.graph,
      audioDestination: this.graph.createGain(),
      timers: this.clock,
      now: this.clock.now,
      ...config,
    });
  }

  open(id: string, unit: TextUnit | string = { textUnitId: id, translationFinal: true }): boolean {
    this.#letter = id;
    return this.player.startSentence({ id, translatedText: ` ${id}! `, sourceText: '', createdAtMs: 0 }, unit);
  }

  /** One packet of each length. Returns the player's answer to the last. */
  push(...durationsMs: number[]): boolean {
    return durationsMs.map((ms) => this.player.pushPcm(level(this.#letter.charCodeAt(0), ms), RATE)).at(-1) ?? false;
  }

  say(id: string, ...durationsMs: number[]): boolean {
    this.open(id);
    this.push(...durationsMs);
    return this.player.finishSentence();
  }

  /** Each chunk that was not cut off, with its times in ms: "a 25-125". */
  get played(): string[] {
    const ms = (seconds: number) => Math.round(seconds * 1000);
    return this.graph.sources
      .filter((source) => !source.stopped)
      .map(({ samples, startAt, endAt }) => `${String.fromCharCode(samples[0]!)} ${ms(startAt)}-${ms(endAt)}`);
  }

  get shown(): (string | null)[] {
    return this.told('onSubtitle').map((item) => item && item.translatedText);
  }

  /** Reason, item and count of chunks: "empty-packet - 1". */
  get drops(): string[] {
    return this.told('onDrop').map(({ reason, itemId = '-', chunkCount }) => `${reason} ${itemId} ${chunkCount}`);
  }

  get cancelled(): string[] {
    return this.told('onNodeCancelled').map((chunk) => `${chunk.reason} ${chunk.itemId} ${chunk.remainingDurationMs}`);
  }

  /** Whether each completed sentence was heard to its end. */
  get outcomes(): Record<string, boolean> {
    return Object.fromEntries(this.told('onSentenceDone').map(({ itemId, playable }) => [itemId, playable]));
  }

  get timesReady(): number {
    return this.calls('onSubtitleOnlyReady').length;
  }
}
