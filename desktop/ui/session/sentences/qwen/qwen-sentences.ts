// The road of a Qwen sentence. Its translation is shown and spoken at once; its source joins it when Qwen has linked the two.
import { BoundedMap } from '../../../../src/shared/bounded.ts';
import { CAPTION_PLACEHOLDERS, TRANSLATING } from '../../../messages/caption-placeholders.ts';
import { LIVE_NOTICES, sentenceWithdrawn } from '../../../messages/live-notices.ts';
import { INTERRUPTS_WITHIN_MS } from '../../hearing/assumptions.ts';
import { qwenClauseUnit, qwenCueKey } from '../../output/output-clause.ts';
import {
  isAudioEvent,
  textOfEvent,
  textSideOf,
  type NormalizedProviderEvent,
} from '../../provider-events/provider-event.ts';
import { mergeOverlappingText } from '../../provider-events/provider-text.ts';
import { rememberSourceSentence, suggestCorrection } from '../memory-feed.ts';
import {
  SentenceFinalPairMatcher,
  type SentencePair,
  type SentencePairResult,
} from '../pairing/sentence-final-pair-matcher.ts';
import { SourceTranslationRelationMap } from '../pairing/source-translation-relation-map.ts';
import { MAX_REPEATED_SENTENCES, type RepeatedSentences } from '../repeated-sentences.ts';
import type { StreamNeighbours, StreamState } from '../stream-neighbours.ts';
import { DeliveredSentences } from './delivered-sentences.ts';
import { PendingRefusals } from './pending-refusals.ts';
import { QwenClauseStreams } from './qwen-clause-streams.ts';
import type { FirstClauseDiagnostic } from './qwen-diagnostics.ts';
import { QWEN_REMEMBERED_UNITS, QwenNativeUnits } from './qwen-native-units.ts';

const provider = 'qwen';

export class QwenSentences {
  readonly #parts: StreamNeighbours;
  readonly #stream: StreamState;
  readonly #repeats: RepeatedSentences;
  readonly #firstClause: FirstClauseDiagnostic;
  readonly #native: QwenNativeUnits;
  readonly #clauseStreams: QwenClauseStreams;
  readonly #relations = new SourceTranslationRelationMap(QWEN_REMEMBERED_UNITS);
  readonly #pairs = new SentenceFinalPairMatcher(MAX_REPEATED_SENTENCES);
  readonly #pendingRefusals: PendingRefusals;
  readonly #delivered: DeliveredSentences;
  /** By their source, the translations that were broken off. */
  readonly #cancelled = new BoundedMap<string, string>(QWEN_REMEMBERED_UNITS);
  #displayedSourceUnitId = '';
  #noticedSpeech = { unitId: '', atMs: -Infinity };

  constructor(
    parts: StreamNeighbours,
    stream: StreamState,
    repeats: RepeatedSentences,
    firstClause: FirstClauseDiagnostic,
  ) {
    this.#parts = parts;
    this.#stream = stream;
    this.#repeats = repeats;
    this.#firstClause = firstClause;
    this.#pendingRefusals = new PendingRefusals(parts, this.#relations);
    this.#delivered = new DeliveredSentences(parts, this.#relations, (unitId) => this.#isWhole(unitId));
    this.#native = new QwenNativeUnits(parts, (unitId) => this.#delivered.confirmWhenWhole(unitId));
    this.#clauseStreams = new QwenClauseStreams(parts, stream.clauses, firstClause);
  }

  get allFinal(): boolean {
    return this.#native.allFinal;
  }

  get voiceDue(): boolean {
    return this.#native.voiceDue;
  }

  /** The finals that a lost connection still owes for sentences that the audience has heard to their end. */
  get owedFinals(): NormalizedProviderEvent[] {
    const final = { provider, kind: 'translation_final', rawType: 'connection-lost' } as const;
    const spoken = this.#parts.ctx.usesProviderVoice ? this.#native.spokenTexts : [];
    return spoken.map(([providerUnitId, stableText]) => ({ ...final, providerUnitId, stableText }));
  }

  /** The unit of the speech that was translated; empty when all of that has come. */
  speechBehind(translationUnitId: string): string {
    return this.#delivered.speechBehind(translationUnitId);
  }

  /** The seller speaks on, and Qwen has broken off that translation for it. */
  isInterrupted(translationUnitId: string): boolean {
    const { unitId, atMs } = this.#noticedSpeech;
    return unitId !== this.speechBehind(translationUnitId) && this.#parts.ctx.now() - atMs < INTERRUPTS_WITHIN_MS;
  }

  /** For speech that Qwen could not write down. Calls `refuse` unless that is translated all the same. */
  refuseUntranslated(sourceUnitId: string, refuse: (goesOn: boolean) => void): void {
    // It has a place among the others, also if Qwen has not said where it lies.
    this.#delivered.recognise(sourceUnitId);
    this.#pendingRefusals.add(sourceUnitId, refuse);
  }

  /** Qwen translates nothing more. */
  finish(): void {
    this.#pendingRefusals.decideAll();
  }

  end(): void {
    this.#pendingRefusals.end();
  }

  /** Ends the voice of every sentence that is not whole yet: it comes again with the next connection. */
  withdrawUnfinished(): void {
    const { ctx, gate, link, providerVoice, separateVoice } = this.#parts;
    const { speech } = link.lifecycle;
    // What Qwen has not placed may have been written down late, and the next sentence been sent by then.
    if (speech.isLocated && speech.keptPace(ctx.now())) speech.close();
    this.#delivered.confirmLateEnds();
    const { generation } = link;
    const unitIds = this.#delivered.unfinishedUnitIds;
    const cueKeys = unitIds.map((unitId) => qwenCueKey(generation, unitId));
    for (const cueKey of cueKeys) gate.withdraw(cueKey);
    providerVoice.player?.withdrawUnfinished(unitIds);
    separateVoice.player?.withdrawUnfinished(cueKeys);
    // One that never got its voice may be long over. The next translation would take its row.
    const repeated = unitIds.filter((unitId) => !speech.isSettled(this.#relations.sourceForTranslation(unitId)));
    this.#repeats.expectAgain(repeated.map((unitId) => ({ generation, unitId })));
  }

  /** The whole road of a translation event without a separate voice. Returns false for one without id or text. */
  acceptNativeText(event: NormalizedProviderEvent): boolean {
    const { ctx, link, subtitles } = this.#parts;
    const { providerUnitId: unitId } = event;
    if (!unitId) return false;
    const source = this.#native.sourceOf(unitId);
    subtitles.presentNativeCaption(event, link.generation, source);
    const text = mergeOverlappingText(event.stableText, event.provisionalText);
    if (!text) return false;
    const final = event.kind === 'translation_final';
    this.#noteBegun(unitId);
    this.#native.updateText(unitId, { text, source, final });
    this.#stream.accumulator.apply(event);
    if (this.#isOfShownSource(unitId)) ctx.window.showLine('translation', text);
    if (!final) return true;
    // A blank partial may have opened the unit, and an open unit would hold back every rollover.
    this.#stream.unit.close();
    ctx.window.recordTranslationHistory(this.#historyKey(unitId), source, text);
    this.#pairTranslationFinal(unitId, text, event.rawType);
    return true;
  }

  accept(event: NormalizedProviderEvent): void {
    const { ctx, link } = this.#parts;
    const { kind, providerUnitId: unitId, startTimeMs, endTimeMs } = event;
    if (kind === 'speech_started' && unitId && startTimeMs !== undefined) {
      this.#noticedSpeech = { unitId, atMs: ctx.now() };
      link.lifecycle.markProviderSpeechStarted(unitId, startTimeMs);
      this.#delivered.confirmLateEnds();
    }
    if (kind === 'speech_stopped' && unitId && endTimeMs !== undefined)
      link.lifecycle.markProviderSpeechStopped(unitId, endTimeMs);
    if (event.sourceProviderUnitId) this.#acceptLink(event);
    if (isAudioEvent(event) && ctx.usesProviderVoice) this.#acceptAudio(event);
    if (textSideOf(event) === 'source') this.#acceptSource(event);
    if (kind === 'translation_partial') this.#acceptPartial(event);
    if (kind === 'translation_final') this.#acceptFinal(event);
    if (kind === 'translation_cancelled') this.#acceptCancelled(event);
  }

  /** A frame that does not name the translation means the one that is under way. */
  #acceptCancelled({ translationProviderUnitId }: NormalizedProviderEvent): void {
    const isOpen = (unitId: string) => unitId !== '' && this.#pairs.translationState(provider, unitId) === 'open';
    const { newestUnitId } = this.#delivered;
    const unitId = translationProviderUnitId ?? (isOpen(newestUnitId) ? newestUnitId : '');
    this.#delivered.noteCancelled(unitId);
    if (!isOpen(unitId)) return;
    this.#delivered.forget(unitId);
    this.#native.cancel(unitId);
    this.#clauseStreams.discard(unitId);
    this.#parts.subtitles.withdrawCaption(unitId);
    // Another translation of the same speech may come, and would contradict this one.
    this.#cancelled.set(this.#relations.sourceForTranslation(unitId), unitId);
    this.#relations.unlink(unitId);
    this.#pairs.unlink(provider, unitId);
  }

  #acceptAudio(event: NormalizedProviderEvent): void {
    // A voice may begin before its text.
    if (event.providerUnitId) this.#noteBegun(event.providerUnitId);
    this.#native.acceptAudio(event);
  }

  #acceptSource(event: NormalizedProviderEvent): void {
    const { window } = this.#parts.ctx;
    const { providerUnitId } = event;
    const final = event.kind === 'source_final';
    const text = final ? textOfEvent(event) : '';
    this.#stream.accumulator.apply(event);
    if (final && providerUnitId) this.#acceptSourceEnd(providerUnitId, text !== '');
    if (providerUnitId && providerUnitId !== this.#displayedSourceUnitId) {
      this.#displayedSourceUnitId = providerUnitId;
      window.showLine('translation', TRANSLATING);
    }
    window.showLine(
      'source',
      mergeOverlappingText(event.stableText, event.provisionalText) || CAPTION_PLACEHOLDERS.source,
    );
    if (!text) return;
    this.#acceptPairResult(this.#pairs.pushSourceFinal({ provider, providerUnitId, text }), event.rawType);
    window.remindSpeechRisk(text);
    if (providerUnitId)
      window.markSelectedQuestionAnswered(provider, providerUnitId, event.startTimeMs, event.endTimeMs);
  }

  #acceptSourceEnd(unitId: string, hasWords: boolean): void {
    const { speech } = this.#parts.link.lifecycle;
    this.#delivered.recognise(unitId);
    if (hasWords) return;
    // A cough gets no translation, so nothing may wait for one.
    speech.settle(unitId);
    this.#delivered.confirmSettled();
  }

  #acceptPartial(event: NormalizedProviderEvent): void {
    const { providerUnitId: unitId, stableText, provisionalText = '' } = event;
    if (unitId) this.#noteBegun(unitId);
    this.#stream.accumulator.apply(event);
    if (unitId && stableText) this.#releaseConfirmedText(unitId, stableText);
    else if (unitId) {
      const lengths = { confirmedChars: 0, provisionalChars: provisionalText.length, releasedClauseCount: 0 };
      this.#firstClause.note(unitId, { reasonCode: 'no-confirmed-text', ...lengths });
    }
    this.#showTranslation(event);
  }

  #releaseConfirmedText(unitId: string, text: string): void {
    const state = this.#pairs.translationState(provider, unitId);
    if (state === 'open') return this.#clauseStreams.pushPartial(unitId, text);
    const reasonCode = state === 'conflict' ? 'relation-conflict' : 'provider-unit-already-final';
    this.#parts.ctx.events.record('provider.stable_translation_partial_ignored', { reasonCode });
  }

  #acceptFinal(event: NormalizedProviderEvent): void {
    const { events, window } = this.#parts.ctx;
    const { accumulator, unit } = this.#stream;
    const { providerUnitId: unitId, rawType } = event;
    const text = textOfEvent(event);
    if (!unitId) {
      window.showLine('translation', text);
      events.record('provider.translation_output_held_for_source');
      return window.showWorkbenchMessage(LIVE_NOTICES.sentenceWithoutSource, 'error');
    }
    const { changed } = accumulator.apply(event);
    const wasOpen = this.#pairs.translationState(provider, unitId) === 'open';
    const { accepted, pair } = this.#pairTranslationFinal(unitId, text, rawType);
    if (wasOpen && accepted) this.#clauseStreams.pushFinal(unitId, text, pair?.sourceText ?? '');
    // It is spoken now, but its source may be lost with the connection.
    if (accepted) window.recordTranslationHistory(this.#historyKey(unitId), '', text);
    if (!changed) return events.record('provider.duplicate_translation_final_ignored', { rawType });
    this.#showTranslation(event);
    if (unit.closed) events.record('provider.translation_final_revision_applied');
    unit.close();
  }

  #showTranslation(event: NormalizedProviderEvent): void {
    const { ctx, latencies } = this.#parts;
    const { unit } = this.#stream;
    unit.advance(event);
    if (unit.text) latencies.noteTranslationVisible();
    if (event.stableText) latencies.noteConfirmedTranslation();
    if (this.#isOfShownSource(unit.providerUnitId)) ctx.window.showLine('translation', unit.text || TRANSLATING);
  }

  /** A translation comes some seconds late, and would seem to be that of the sentence that is spoken by then. */
  #isOfShownSource(translationUnitId: string): boolean {
    const sourceUnitId = this.#relations.sourceForTranslation(translationUnitId);
    return !sourceUnitId || !this.#displayedSourceUnitId || sourceUnitId === this.#displayedSourceUnitId;
  }

  #pairTranslationFinal(providerUnitId: string, text: string, rawType: string): SentencePairResult {
    this.#parts.link.lifecycle.markProviderTranslationFinalForSource(
      this.#relations.sourceForTranslation(providerUnitId),
    );
    this.#delivered.noteText(providerUnitId);
    const result = this.#pairs.pushTranslationFinal({ provider, providerUnitId, text });
    this.#acceptPairResult(result, rawType);
    this.#delivered.confirmWhenWhole(providerUnitId);
    return result;
  }

  #noteBegun(unitId: string): void {
    this.#pendingRefusals.noteTranslating();
    this.#delivered.noteBegun(unitId);
  }

  /** Its text is final, and its voice has come. */
  #isWhole(unitId: string): boolean {
    return this.#pairs.translationState(provider, unitId) !== 'open' && !this.#native.lacksVoice(unitId);
  }

  #acceptLink(event: NormalizedProviderEvent): void {
    const { ctx, link } = this.#parts;
    const { sourceProviderUnitId = '', translationProviderUnitId = '', rawType } = event;
    this.#delivered.noteLinked(translationProviderUnitId);
    const related = this.#relations.link(event);
    this.#pendingRefusals.decideUntil(sourceProviderUnitId);
    // The speech before this one was refused, and all since then will be sent again.
    if (link.lost) return;
    this.#delivered.tellSkipped(sourceProviderUnitId);
    const cancelledUnitId = this.#cancelled.get(sourceProviderUnitId);
    if (cancelledUnitId) {
      const { generation } = link;
      this.#repeats.replace({ generation, unitId: cancelledUnitId }, { generation, unitId: translationProviderUnitId });
    }
    const paired = this.#pairs.link(event);
    const conflict = related.conflict || paired.conflict;
    ctx.events.record('provider.source_translation_relation', {
      accepted: related.accepted && paired.accepted,
      duplicate: related.duplicate || paired.duplicate,
      conflict,
      rawType,
    });
    if (conflict) return this.#withdraw(paired.conflictedTranslationProviderUnitIds ?? []);
    if (this.#pairs.translationState(provider, translationProviderUnitId) !== 'open')
      link.lifecycle.markProviderTranslationFinalForSource(sourceProviderUnitId);
    this.#delivered.confirmWhenWhole(translationProviderUnitId);
    this.#acceptPairResult(paired, rawType);
  }

  #withdraw(unitIds: readonly string[]): void {
    const { ctx, gate, link, separateVoice, subtitles } = this.#parts;
    const cueKeys = unitIds.map((unitId) => qwenCueKey(link.generation, unitId));
    for (const unitId of unitIds) {
      this.#clauseStreams.discard(unitId);
      subtitles.withdrawCaption(unitId);
    }
    for (const cueKey of cueKeys) gate.withdraw(cueKey);
    const cancelled = cueKeys.flatMap((cueKey) => separateVoice.player?.cancelUnplayedBySource(cueKey) ?? []);
    const droppedParentBatches = cancelled.reduce((sum, cancel) => sum + cancel.droppedParentBatches, 0);
    const currentProtected = cancelled.some((cancel) => cancel.currentProtected);
    ctx.events.record('provider.source_translation_relation_dropped', { droppedParentBatches, currentProtected });
    ctx.window.showWorkbenchMessage(sentenceWithdrawn(currentProtected), 'error');
  }

  #acceptPairResult({ evictedRecords, conflict, reason, pair }: SentencePairResult, rawType: string): void {
    const { events, window } = this.#parts.ctx;
    if (evictedRecords > 0) events.record('provider.sentence_pair_state_evicted', { evictedRecords });
    if (pair) this.#releasePair(pair, rawType);
    if (!conflict) return;
    events.record('provider.sentence_pair_record_dropped', { reasonCode: reason });
    window.showWorkbenchMessage(LIVE_NOTICES.sentenceDropped, 'error');
  }

  #releasePair(pair: SentencePair, rawType: string): void {
    const { ctx, link, subtitles } = this.#parts;
    const { translationProviderUnitId: unitId, sourceText: source, translatedText: text } = pair;
    if (ctx.splitTtsEnabled) this.#showSpokenPair(pair);
    else if (ctx.usesProviderVoice) this.#showNativePair(pair);
    else subtitles.queueSentence({ text, source, ...qwenClauseUnit(link.generation, unitId) });
    // The source may have come last, and its line says until then that the sentence is being translated.
    if (this.#isOfShownSource(unitId)) ctx.window.showLine('translation', text);
    ctx.window.recordTranslationHistory(this.#historyKey(unitId), source, text);
    rememberSourceSentence(ctx, source, pair.sourceProviderUnitId);
    ctx.events.record('provider.sentence_pair_released', { sourceProviderUnitIdPresent: true, rawType });
  }

  #showNativePair({ translationProviderUnitId: unitId, sourceText: source, translatedText: text }: SentencePair): void {
    const { link, subtitles } = this.#parts;
    this.#native.updateText(unitId, { text, source, final: true });
    subtitles.showNativeSource(unitId, source);
    // After an outage many sentences come at once, and the captions would pass faster than anyone can read.
    const structuralKey = qwenCueKey(link.generation, unitId);
    subtitles.queueSubtitles([{ text, sourceText: source, structuralKey }], 'caption');
  }

  #showSpokenPair({ sourceProviderUnitId, translationProviderUnitId, sourceText, translatedText }: SentencePair): void {
    const { ctx, link, separateVoice } = this.#parts;
    separateVoice.player?.bindSourceText(qwenCueKey(link.generation, translationProviderUnitId), sourceText);
    this.#displayedSourceUnitId = sourceProviderUnitId;
    ctx.window.showLine('source', sourceText);
    suggestCorrection(ctx, sourceText);
    ctx.recordTranscript({
      stage: 'sentence-final',
      sourceText,
      translationText: translatedText,
      sourceProviderUnitId,
      translationProviderUnitId,
      localUnitId: `qwen-${translationProviderUnitId}`,
      connectionGeneration: link.generation,
    });
  }

  /** The row is made at the translation's final and gets its source later, under the same key. */
  #historyKey(unitId: string): string {
    const { ctx, link } = this.#parts;
    const first = this.#repeats.firstIdOf({ generation: link.generation, unitId });
    const road = ctx.splitTtsEnabled ? provider : 'native';
    return `${ctx.translationHistoryNamespace}-${road}-${first.generation}-${first.unitId}`;
  }
}
