// The source and the translation of one connection so far, and whether an event has changed them.
import { isFinalText, textSideOf, type NormalizedProviderEvent } from './provider-event.ts';
import { TranscriptLane } from './transcript-lane.ts';

export interface TranscriptSnapshot {
  readonly sourceStable: string;
  readonly sourceLive: string;
  readonly translationStable: string;
  /** Confirmed text only. */
  readonly translationSafe: string;
  readonly translationLive: string;
  readonly revision: number;
  readonly errorMessage: string;
  readonly finished: boolean;
}

export interface TranscriptChange {
  readonly changed: boolean;
  /** The part of a final that was new. */
  readonly addedText: string;
}

export class TranscriptAccumulator {
  readonly #lanes = { source: new TranscriptLane(), translation: new TranscriptLane() };
  #revision = 0;
  #errorMessage = '';
  #finished = false;

  apply(event: NormalizedProviderEvent): TranscriptChange {
    const before = this.#openState();
    const addedText = this.#fold(event);
    const changed = addedText !== '' || this.#openState().some((value, index) => value !== before[index]);
    if (changed) this.#revision++;
    return { changed, addedText };
  }

  /** The sentence that the seller is still speaking; empty after a final. */
  get openSource(): string {
    return this.#lanes.source.liveEnd.trimStart();
  }

  /** Joins the whole transcript: nothing that runs for every event may call this. */
  snapshot(): TranscriptSnapshot {
    const { source, translation } = this.#lanes;
    const [sourceStable, translationStable] = [source.stable, translation.stable];
    return {
      sourceStable,
      sourceLive: sourceStable + source.liveEnd,
      translationStable,
      translationSafe: translationStable + translation.safeEnd,
      translationLive: translationStable + translation.liveEnd,
      revision: this.#revision,
      errorMessage: this.#errorMessage,
      finished: this.#finished,
    };
  }

  #fold(event: NormalizedProviderEvent): string {
    const side = textSideOf(event);
    if (side && isFinalText(event)) return this.#lanes[side].applyFinal(event);
    if (side) this.#lanes[side].applyPartial(event);
    if (event.kind === 'error') this.#errorMessage = event.errorMessage ?? '翻译服务返回错误';
    if (event.kind === 'session_finished') this.#finished = true;
    return '';
  }

  /** All that a snapshot shows besides the stable texts. */
  #openState() {
    const { source, translation } = this.#lanes;
    return [source.liveEnd, translation.safeEnd, translation.liveEnd, this.#errorMessage, this.#finished];
  }
}
