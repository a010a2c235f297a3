// The one door for the messages of the active connection. It owns what outlives a connection: counts and the transcript.
import { refusesQwenContent } from '../../../src/shared/providers/qwen-frames.ts';
import { PROVIDER_RESPONSE_EVIDENCE_KINDS } from '../../../src/shared/session-control/metrics/vocabulary.ts';
import { asRecord, isOneOf, type PlainRecord } from '../../../src/shared/values.ts';
import type { OnConnectionFault } from '../connection/fault-notices.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import { decodeFrame } from '../provider-events/frame-fields.ts';
import { errorEventFields, ownAccountRefusal, UNKNOWN_ERROR_CODE } from '../provider-events/provider-error.ts';
import { createProviderEventParser } from '../provider-events/provider-event-parser.ts';
import {
  textOfEvent,
  textSideOf,
  type NormalizedProviderEvent,
  type ProviderEventParser,
} from '../provider-events/provider-event.ts';
import { isEmptyTranslationFinal } from '../provider-events/provider-text.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { FirstClauseDiagnostic, recordQwenTextEvidence } from './qwen/qwen-diagnostics.ts';
import { RepeatedSentences } from './repeated-sentences.ts';
import type { StreamNeighbours } from './stream-neighbours.ts';
import { TranslationHistoryRecorder } from './translation-history-recorder.ts';
import { TranslationStream, type SessionWide } from './translation-stream.ts';

const HISTORY_INCOMPLETE = '本场翻译记录未能完整保存，请检查本机存储空间。';

interface Neighbours extends StreamNeighbours {
  readonly ending: SessionEnding;
  readonly onConnectionFault: OnConnectionFault;
  readonly progress: TranslationProgress;
}

/**
 * A message is decoded and parsed, passes through `hearing` and the stream's `answerEnds`, and
 * reaches `#accept`, which saves its text before showing or routing it. The stream is replaced at
 * each reset, while the parser, the history and the counts stay.
 */
export class MessageRouter {
  readonly #parts: Neighbours;
  readonly #parser: ProviderEventParser;
  readonly #history: TranslationHistoryRecorder;
  readonly #sessionWide: SessionWide;
  readonly #repeatedSources: RepeatedSentences;
  /**
   * Counts only the events that reach `#route`; those the stream presents at once are not in it,
   * though `#eventCount` includes their messages.
   */
  readonly #kindCounts: Record<string, number> = {};
  #stream: TranslationStream;
  #eventCount = 0;
  /**
   * Minus infinity makes `sinceLastEventMs` infinite until the first event that is not ignored.
   */
  #lastEventAtMs = -Infinity;

  constructor(parts: Neighbours) {
    const { ctx } = parts;
    // The sequence belongs to the router and not to a stream, so numbering goes on after a reset:
    // if the old stream ended at sentence-7, the next one opens sentence-8.
    let unitSequence = 0;
    this.#parts = parts;
    this.#parser = createProviderEventParser(ctx.provider);
    this.#history = new TranslationHistoryRecorder(
      (entries) => ctx.host.appendTranslationHistory({ sessionId: ctx.memorySessionId, entries }),
      () => ctx.window.setHistorySaveNotice(HISTORY_INCOMPLETE),
      {
        timers: ctx.timers,
        now: ctx.now,
        idPrefix: `${ctx.translationHistoryNamespace}:`,
        startedAt: ctx.liveStartedAtMs,
        // Passed as a function, so the flag is read when it is needed and not fixed at
        // construction.
        isRepeating: () => parts.kept.repeats,
        allSaved: () => ctx.window.setHistorySaveNotice(''),
      },
    );
    this.#sessionWide = {
      nextUnitId() {
        const unitId = `sentence-${++unitSequence}`;
        parts.subtitles.noteSentence(unitId);
        return unitId;
      },
      repeats: new RepeatedSentences(() => parts.kept.repeats),
      firstClause: new FirstClauseDiagnostic(parts),
    };
    // Source ids are matched apart from translation ids. `#saveText` picks the list by the side of
    // the text, and a lost connection announces its owed units to this one.
    this.#repeatedSources = new RepeatedSentences(() => parts.kept.repeats);
    this.#stream = new TranslationStream(parts, this.#sessionWide);
  }

  get stream(): TranslationStream {
    return this.#stream;
  }

  /** How long the provider has sent nothing that we use. */
  get sinceLastEventMs(): number {
    return this.#parts.ctx.now() - this.#lastEventAtMs;
  }

  get counters() {
    // The counts are copied, so a caller cannot change them and its snapshot does not move.
    return { eventCount: this.#eventCount, providerEventKindCounts: { ...this.#kindCounts } };
  }

  closeHistory(): Promise<void> {
    return this.#history.close();
  }

  /** For a handoff or a lost connection. What has been translated stays in the output; all else belongs to the next. */
  resetTranslationStream({ connectionLost }: { readonly connectionLost: boolean }): void {
    const { link, progress, providerVoice, subtitles } = this.#parts;
    progress.resetPending();
    this.#parser.discardOpenUnits();
    // The old stream ends first, and everything down to the creation of the new one still works on
    // the old one.
    this.#stream.end();
    if (connectionLost) {
      // Owed finals go through `#accept` while the old stream is in place, so they are saved like
      // others. They must go before the unfinished rest is withdrawn. No frame is at hand for
      // them, hence the empty record.
      for (const final of this.#stream.owedFinals) this.#accept(final, {});
      this.#stream.withdrawUnfinished();
      subtitles.withdrawCaption();
      const { generation, lifecycle } = link;
      // Units whose speech is still owed may be heard again on the next connection, so their ids
      // are announced together with the generation they came from.
      this.#repeatedSources.expectAgain(lifecycle.speech.owedUnitIds.map((unitId) => ({ generation, unitId })));
      this.#history.expectOpenEntriesAgain();
    }
    this.#stream = new TranslationStream(this.#parts, this.#sessionWide);
    subtitles.noteSentence('');
    providerVoice.replaceSpentPlayer();
  }

  handleProviderMessage(message: string, generation: number): void {
    const { ctx, ending, hearing, link } = this.#parts;
    // A message from a connection that is no longer active is recorded and dropped before it can
    // touch the counts, the history or the stream.
    if (!link.accepts(generation)) {
      const generations = { connectionGeneration: generation, activeGeneration: link.generation };
      const detail = { ...generations, deferredInternalRelease: false };
      return ctx.events.record('media.provider_output_stale_generation_discarded', detail);
    }
    ctx.window.showMetric('metricEvents', String(++this.#eventCount));
    const frame = decodeFrame(message);
    const event = this.#parser.parse(frame);
    // Ignored events raise the event count but do not renew this time, so a provider that sends
    // nothing useful still looks silent.
    if (event.kind !== 'ignored') this.#lastEventAtMs = ctx.now();
    // The event is handled only when `hearing` runs this callback. A drain in progress learns of a
    // final source before the stream sees it.
    hearing.take(event, generation, () => {
      if (event.kind === 'source_final') ending.drain?.sourceFinal();
      this.#stream.answerEnds.take(event, () => this.#accept(event, asRecord(frame)));
    });
  }

  #accept(event: NormalizedProviderEvent, frame: PlainRecord): void {
    // Saving comes first because `presentAtOnce` may take the event, which then never reaches
    // `#route`.
    this.#saveText(event, this.#parts.link.generation);
    this.#observeStage(event);
    if (!this.#stream.presentAtOnce(event)) this.#route(event, frame);
  }

  #saveText(event: NormalizedProviderEvent, generation: number): void {
    const { providerUnitId: unitId } = event;
    const side = textSideOf(event);
    // Without a unit id there is nothing to match a repeat by, so the event goes to the history
    // unchanged.
    if (!unitId || !side) return this.#history.accept(event, generation);
    const repeats = side === 'source' ? this.#repeatedSources : this.#sessionWide.repeats;
    // A repeat is filed under the id and generation first seen: if unit b of generation 3 is known
    // as a repeat of unit a of generation 2, the history receives a and 2.
    const first = repeats.firstIdOf({ generation, unitId });
    this.#history.accept({ ...event, providerUnitId: first.unitId }, first.generation);
  }

  #observeStage(event: NormalizedProviderEvent): void {
    const side = textSideOf(event);
    const { progress } = this.#parts;
    // Text of nothing but spaces is no progress. A translation final is reported below even when
    // it is empty or has no id.
    if (side && textOfEvent(event).trim()) progress.observe(side);
    if (event.kind === 'translation_final') progress.observeTranslated(event.providerUnitId ?? '');
    if (event.audioBase64) progress.observe('providerAudio');
  }

  #route(event: NormalizedProviderEvent, frame: PlainRecord): void {
    const { ctx, link } = this.#parts;
    const { kind } = event;
    recordQwenTextEvidence(this.#parts, frame, event);
    this.#kindCounts[kind] = (this.#kindCounts[kind] ?? 0) + 1;
    if (isOneOf(kind, PROVIDER_RESPONSE_EVIDENCE_KINDS)) link.witness.observeResponse(link.generation, kind);

    // Refused speech counts as an error unless the stream knows that this answer was interrupted;
    // then the event goes on like any other.
    const isBrokenOff = event.refusesSpeech && !this.#stream.isInterrupted(event);
    if (kind === 'error' || isBrokenOff) return this.#reportError(event);
    if (kind === 'session_finished') return this.#finishSession(link.generation);
    // An empty final is only recorded, so it never reaches the stream.
    if (!isEmptyTranslationFinal(event)) return this.#stream.accept(event);
    ctx.events.record('provider.empty_translation_final_ignored', {
      rawType: event.rawType,
      textFieldPresent: Object.hasOwn(frame, 'text'),
      startTimePresent: typeof frame.start_time === 'number',
      endTimePresent: typeof frame.end_time === 'number',
    });
  }

  /**
   * An end that no drain asked for is a connection fault. After a requested finish, the drain is
   * told when no translation is owed. If one is owed, it is given up when the drain has already
   * asked anew, and otherwise the fault path is taken.
   */
  #finishSession(generation: number): void {
    const { ctx, ending, hearing, onConnectionFault } = this.#parts;
    this.#stream.finish();
    ctx.events.record('provider.session_finished', { eventCount: this.#eventCount });
    const { drain } = ending;
    // It has ended the session of its own accord, hears nothing more, and may leave the socket open.
    if (!drain?.finishSent) onConnectionFault();
    else if (!hearing.owesTranslation) drain.providerFinished(generation);
    else if (drain.askedAnew) drain.leaveUntranslated();
    // Another connection may translate it.
    else onConnectionFault();
  }

  /**
   * The result has three meanings for `#recoverFrom`: undefined leads to a connection fault, the
   * empty text leaves the connection alone, and an id is offered to `hearing`. The `??` matters,
   * since `||` would lose an empty id.
   */
  #refusedUnitId(event: NormalizedProviderEvent): string | undefined {
    return event.providerUnitId ?? (event.refusesSpeech ? this.#stream.speechBehind(event) : undefined);
  }

  #reportError(event: NormalizedProviderEvent): void {
    const { rawType, providerTraceId = null, providerUnitId } = event;
    this.#parts.ctx.events.record('provider.error', { rawType, ...errorEventFields(event), providerTraceId });
    // With a unit id, the stream decides through the callback whether recovery runs and whether
    // the sentence goes on; without one, recovery runs at once.
    if (providerUnitId) this.#stream.refuseUntranslated(providerUnitId, (goesOn) => this.#recoverFrom(event, goesOn));
    else this.#recoverFrom(event);
  }

  #recoverFrom(event: NormalizedProviderEvent, goesOn = false): void {
    const { ctx, hearing, link, onConnectionFault } = this.#parts;
    const { errorMessage = '真实接口返回错误', accountRefusal, providerErrorType } = event;
    // Whatever was said, an unpaid account would have been refused.
    const unitId = accountRefusal ? undefined : this.#refusedUnitId(event);
    // This stands before the early returns, so the link hears of every error that gets here,
    // including those that leave the connection open.
    link.noteRejection(ownAccountRefusal(ctx.settings, accountRefusal));
    const { providerErrorCode } = errorEventFields(event);
    // The placeholder for an unknown code becomes null, which keeps it out of the message and the
    // fault.
    const code = providerErrorCode === UNKNOWN_ERROR_CODE ? null : providerErrorCode;
    const refusesWords = refusesQwenContent(`${providerErrorCode} ${providerErrorType}`);
    if (unitId === '' && refusesWords && !event.translationProviderUnitId) hearing.noteRefusedWords();
    // An error that names a sentence leaves the connection as it was.
    if (unitId === '') return;
    // When `hearing` takes the refusal, the connection stays, and a translation already begun is
    // cancelled in the stream. When it does not, the error falls through to the fault below.
    if (unitId && hearing.noteRefusal(unitId, refusesWords || goesOn)) {
      if (event.translationProviderUnitId) this.#stream.accept({ ...event, kind: 'translation_cancelled' });
      return;
    }
    if (!accountRefusal) hearing.noteEnd();
    const message = code ? `${errorMessage}（代码 ${code}）` : errorMessage;
    onConnectionFault({ message, providerErrorCode: code });
  }
}
