// Qwen's sentences as its own voice needs them: the latest text of each, and which one's audio is arriving.
import { BoundedMap, BoundedSet } from '../../../../src/shared/bounded.ts';
import type { NormalizedProviderEvent } from '../../provider-events/provider-event.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';

export const QWEN_REMEMBERED_UNITS = 40;

interface NativeText {
  readonly text: string;
  readonly source: string;
  readonly final: boolean;
}

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'link' | 'providerVoice'>;

export class QwenNativeUnits {
  readonly #parts: Neighbours;
  readonly #onVoiceComplete: (unitId: string) => void;
  readonly #texts = new BoundedMap<string, NativeText>(QWEN_REMEMBERED_UNITS);
  readonly #closedAudioUnits = new BoundedSet<string>(QWEN_REMEMBERED_UNITS);
  #audioUnitId = '';
  #newestTextUnitId = '';

  constructor(parts: Neighbours, onVoiceComplete: (unitId: string) => void) {
    this.#parts = parts;
    this.#onVoiceComplete = onVoiceComplete;
  }

  get allFinal(): boolean {
    return this.#texts.values().every(({ final }) => final);
  }

  /** The voices come in the order of their texts, so only the newest sentence needs to be looked at. */
  get voiceDue(): boolean {
    return this.#newestTextUnitId !== '' && this.lacksVoice(this.#newestTextUnitId);
  }

  lacksVoice(unitId: string): boolean {
    return this.#parts.ctx.usesProviderVoice && !this.#closedAudioUnits.has(unitId);
  }

  /** The sentences that were spoken whole although their text has not been confirmed. */
  get spokenTexts(): [unitId: string, text: string][] {
    return [...this.#texts].flatMap(([unitId, { text, final }]) =>
      final || this.lacksVoice(unitId) ? [] : [[unitId, text]],
    );
  }

  /** Empty until the sentence has been paired. */
  sourceOf(unitId: string): string {
    return this.#texts.get(unitId)?.source ?? '';
  }

  updateText(textUnitId: string, { text, source, final }: NativeText): void {
    if (!this.#texts.has(textUnitId)) this.#newestTextUnitId = textUnitId;
    this.#texts.set(textUnitId, { text, source, final });
    const update = { textUnitId, translationFinal: final, translatedText: text, sourceText: source };
    this.#parts.providerVoice.player?.updateReceivingSentence(update);
  }

  /** No more of it comes, and what has come is not the whole sentence. */
  cancel(unitId: string): void {
    this.#texts.delete(unitId);
    this.#closeAudio(unitId);
  }

  /** A sentence starts with its first packet, and ends with its own end or with a packet of the next. */
  acceptAudio({ kind, providerUnitId: unitId, audioBase64 }: NormalizedProviderEvent): void {
    const { providerVoice } = this.#parts;
    const chunkCount = kind === 'audio' ? 1 : 0;
    if (!unitId || !providerVoice.player) return providerVoice.recordDrop('missing-provider-audio-unit', 0, chunkCount);
    if (this.#closedAudioUnits.has(unitId))
      return providerVoice.recordDrop('closed-provider-audio-unit', 0, chunkCount);
    if (kind === 'audio_done') return this.#closeAudio(unitId);
    if (!audioBase64) return;
    // The player ends a sentence whose voice has stopped for long. Whatever still comes of it opens it again.
    if (unitId !== this.#audioUnitId || !providerVoice.receiving) this.#openAudio(unitId);
    providerVoice.acceptIntegratedAudio(audioBase64, unitId);
  }

  /** A sentence that the player refuses is open all the same: the player drops its packets and waits for its end. */
  #openAudio(unitId: string): void {
    const { ctx, link, providerVoice } = this.#parts;
    if (this.#audioUnitId && this.#audioUnitId !== unitId) this.#closeAudio(this.#audioUnitId);
    this.#audioUnitId = unitId;
    const { text = '', source = '', final = false } = this.#texts.get(unitId) ?? {};
    providerVoice.player?.startSentence(
      {
        id: unitId,
        translatedText: text,
        sourceText: source,
        createdAtMs: ctx.now(),
        diagnosticGeneration: link.generation,
      },
      { textUnitId: unitId, translationFinal: final },
    );
  }

  #closeAudio(unitId: string): void {
    this.#closedAudioUnits.add(unitId);
    if (unitId === this.#audioUnitId) {
      this.#audioUnitId = '';
      const { player, receiving } = this.#parts.providerVoice;
      if (receiving) player?.finishSentence();
    }
    this.#onVoiceComplete(unitId);
  }
}
