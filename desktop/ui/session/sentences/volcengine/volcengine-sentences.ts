// The road of a Volcengine sentence: its translation final claims the source with the same times, and is then spoken or shown.
import { TtsPhraseSegmenter } from '../../../audio/speech-core/phrase-segmenter.ts';
import { CAPTION_PLACEHOLDERS, TRANSLATING } from '../../../messages/caption-placeholders.ts';
import {
  isAudioEvent,
  textOfEvent,
  textSideOf,
  timingKey,
  type NormalizedProviderEvent,
} from '../../provider-events/provider-event.ts';
import { normalizeProviderText } from '../../provider-events/provider-text.ts';
import { recallClauseMemory, rememberSourceSentence, suggestCorrection } from '../memory-feed.ts';
import { buildSourceClaimRequest, FinalSourceTextQueue } from '../pairing/final-source-text-queue.ts';
import { MAX_REPEATED_SENTENCES } from '../repeated-sentences.ts';
import type { StreamNeighbours, StreamState } from '../stream-neighbours.ts';
import { TimedFinals } from './timed-finals.ts';
import { VolcengineVoiceUnits } from './volcengine-voice-units.ts';

const provider = 'volcengine';

/** Volcengine confirms text only in its finals, so each sentence is cut on its own. */
const phrasesOf = (sentence: string) =>
  new TtsPhraseSegmenter({ emitProvisionalOpening: false }).push(sentence, sentence, true);

export class VolcengineSentences {
  readonly #parts: StreamNeighbours;
  readonly #stream: StreamState;
  readonly #sources = new FinalSourceTextQueue(MAX_REPEATED_SENTENCES);
  readonly #timedFinals: TimedFinals;
  readonly #voiceUnits: VolcengineVoiceUnits;
  /** The sentences that were said to their end, and have no final translation yet. */
  readonly #awaitedSources: string[] = [];

  constructor(parts: StreamNeighbours, stream: StreamState) {
    this.#parts = parts;
    this.#stream = stream;
    this.#timedFinals = new TimedFinals(parts.ctx, (final) => this.#acceptFinal(final));
    this.#voiceUnits = new VolcengineVoiceUnits(parts, () => this.#timedFinals.discard());
  }

  get holdsFinals(): boolean {
    return this.#timedFinals.holding;
  }

  get allFinal(): boolean {
    return !this.holdsFinals && !this.#voiceUnits.waiting && this.#sources.size === 0;
  }

  accept(event: NormalizedProviderEvent): void {
    if (isAudioEvent(event) && this.#parts.ctx.usesProviderVoice)
      return this.#voiceUnits.acceptAudio(event, this.#stream.unit);
    if (textSideOf(event) === 'source') return this.#acceptSource(event);
    if (event.kind === 'translation_partial') {
      this.#stream.accumulator.apply(event);
      return this.#showTranslation(event);
    }
    if (event.kind !== 'translation_final') return;
    this.#confirmAudio(event);
    const key = event.providerUnitId ? '' : timingKey(event);
    if (key) this.#timedFinals.accept(key, event, this.#sources.canClaim(buildSourceClaimRequest(event)));
    else this.#acceptFinal(event);
  }

  end(): void {
    this.#timedFinals.end();
    this.#voiceUnits.end();
  }

  /** From here on the sentence needs no connection, so its audio need not be kept. */
  #confirmAudio({ endTimeMs = 0 }: NormalizedProviderEvent): void {
    const { ctx, hearing, link } = this.#parts;
    const { speech } = link.lifecycle;
    const isKnown = endTimeMs > 0 && endTimeMs <= speech.transmittedMs;
    hearing.noteTranslated();
    hearing.confirm(isKnown ? endTimeMs : speech.lastSentenceEndMs(ctx.requestedSilenceMs));
  }

  #acceptSource(event: NormalizedProviderEvent): void {
    const { ctx } = this.#parts;
    const { accumulator } = this.#stream;
    const { providerUnitId, startTimeMs, endTimeMs } = event;
    const isNew = accumulator.openSource === '';
    const { changed } = accumulator.apply(event);
    const text = textOfEvent(event);
    if (isNew && accumulator.openSource) ctx.window.showLine('translation', TRANSLATING);
    // One sentence only: the live screen shows this line in its largest type, above that sentence's translation.
    ctx.window.showLine('source', accumulator.openSource || text || CAPTION_PLACEHOLDERS.source);
    if (event.kind !== 'source_final' || !text) return;

    ctx.window.remindSpeechRisk(text);
    const timing = timingKey(event);
    // A sentence that the seller says twice in a row changes nothing in the transcript, but has times of its own.
    if (!(changed || timing) || !this.#sources.push({ text, ...buildSourceClaimRequest(event) })) return;
    // A final that the provider only repeats changes nothing, and is translated once.
    if (changed) this.#awaitedSources.push(normalizeProviderText(text));
    this.#bindSource();
    ctx.window.markSelectedQuestionAnswered(provider, providerUnitId, startTimeMs, endTimeMs);
    rememberSourceSentence(ctx, text, providerUnitId ?? timing);
    suggestCorrection(ctx, text);
    this.#timedFinals.noteSource(timing);
  }

  #showTranslation(event: NormalizedProviderEvent): void {
    const { ctx, latencies } = this.#parts;
    const { accumulator, unit } = this.#stream;
    unit.advance(event);
    this.#bindSource();
    if (unit.text) latencies.noteTranslationVisible();
    // Volcengine works in order, so with two of them this is not yet the translation of what the seller has said last.
    const isLate = this.#awaitedSources.length + Number(accumulator.openSource !== '') > 1;
    ctx.window.showLine('translation', isLate ? TRANSLATING : unit.text || TRANSLATING);
  }

  /** The source is claimed once, and serves the history row, the memory, the voice and the subtitle. */
  #bindSource(): void {
    const { unit, clauses } = this.#stream;
    const { providerUnitId } = unit;
    if (unit.sourceText || (unit.closed && !providerUnitId)) return;
    const sourceText = this.#sources.claim({ provider, providerUnitId, ...unit.times });
    if (!sourceText) return;
    unit.bindSource(sourceText);
    clauses.bindSource({ unitId: unit.id, providerUnitId }, sourceText);
  }

  #acceptFinal(event: NormalizedProviderEvent): void {
    const { ctx } = this.#parts;
    const { accumulator, unit } = this.#stream;
    const { changed, addedText } = accumulator.apply(event);
    if (!changed && !this.#sources.canClaim(buildSourceClaimRequest(event)))
      return ctx.events.record('provider.duplicate_translation_final_ignored', { rawType: event.rawType });
    this.#showTranslation(event);
    // What was said before it gets no translation any more. With an unknown source, that may be all.
    this.#awaitedSources.splice(0, this.#awaitedSources.indexOf(unit.sourceText) + 1 || Infinity);
    ctx.window.recordTranslationHistory(
      `${ctx.translationHistoryNamespace}-${provider}-${unit.id}`,
      unit.sourceText,
      unit.text,
    );
    if (unit.closed) return ctx.events.record('provider.translation_final_revision_applied');
    if (ctx.splitTtsEnabled) this.#speak(addedText || unit.text);
    else this.#subtitle();
    unit.close();
  }

  #speak(text: string): void {
    const { unit, clauses } = this.#stream;
    clauses.queue(phrasesOf(text), unit.sourceText, { unitId: unit.id, providerUnitId: unit.providerUnitId });
  }

  #subtitle(): void {
    const { ctx, providerVoice, subtitles } = this.#parts;
    const { id: unitId, text, sourceText: source } = this.#stream.unit;
    recallClauseMemory(ctx, { text, source });
    if (ctx.usesProviderVoice) this.#voiceUnits.acceptFinal(this.#stream.unit);
    if (!ctx.usesProviderVoice || providerVoice.degraded) subtitles.queueSentence({ text, source, unitId });
  }
}
