// Evidence on how Qwen's text becomes clauses for a separate voice.
import type { PlainRecord } from '../../../../src/shared/values.ts';
import { elapsedMs } from '../../events/rounding.ts';
import type { EventDetail } from '../../events/session-events.ts';
import { textSideOf, type NormalizedProviderEvent } from '../../provider-events/provider-event.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';

/**
 * Two independent records are made here. The class pins the first unit it is told about and
 * records an event when that unit gets further than before, with the time since its first note.
 * The function keeps no state: it turns one provider frame and its normalized event into a
 * transcript entry, and does so only for Qwen with a separate voice.
 */
type ClauseProgress = Omit<EventDetail<'provider.first_clause_diagnostic'>, 'connectionGeneration' | 'elapsedMs'>;

/** Only a step forward is reported. */
const PROGRESS = { 'no-confirmed-text': 1, 'waiting-for-boundary': 2, 'released-stable': 3, 'released-final': 3 };

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'link'>;

/** Follows the first sentence of a session until a clause of it is released. */
export class FirstClauseDiagnostic {
  readonly #parts: Neighbours;
  #first: { readonly unitId: string; readonly seenAtMs: number } | null = null;
  #progress = 0;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  note(unitId: string, clause: ClauseProgress): void {
    const { ctx, link } = this.#parts;
    // The first caller's unit stays pinned for the life of this object, since nothing resets it.
    // Notes on other units are dropped.
    this.#first ??= { unitId, seenAtMs: ctx.now() };
    // Equal ranks are dropped too. Ranks 1, 2, 2, 3, 3 give three events, so a final release after
    // a stable one is not recorded.
    if (unitId !== this.#first.unitId || PROGRESS[clause.reasonCode] <= this.#progress) return;
    this.#progress = PROGRESS[clause.reasonCode];
    const elapsed = elapsedMs(this.#first.seenAtMs, ctx.now());
    ctx.events.record('provider.first_clause_diagnostic', {
      ...clause,
      connectionGeneration: link.generation,
      elapsedMs: elapsed,
    });
  }
}

export function recordQwenTextEvidence(
  { ctx, link }: Neighbours,
  frame: PlainRecord,
  event: NormalizedProviderEvent,
): void {
  const isSource = event.kind === 'source_final';
  const isTranslation = textSideOf(event) === 'translation';
  const isLink = event.kind === 'source_translation_link';
  if (!ctx.splitTtsEnabled || event.provider !== 'qwen' || !(isSource || isTranslation || isLink)) return;
  // Source finals and this one translation event are read from `transcript`, the rest from `text`.
  const field = isSource || event.rawType === 'response.audio_transcript.done' ? 'transcript' : 'text';
  // Null marks a field that is absent or no string. An empty string keeps its field name below, so
  // the two cases stay apart although both have length 0.
  const text = typeof frame[field] === 'string' ? frame[field] : null;
  ctx.recordTranscript({
    stage: isLink ? 'provider-link' : 'provider-text',
    providerEventType: event.rawType,
    providerTextField: text === null ? 'missing' : field,
    sourceText: isSource ? (text ?? '') : '',
    translationText: isTranslation ? (text ?? '') : '',
    parsedText: event.stableText ?? '',
    provisionalLength: typeof frame.stash === 'string' ? frame.stash.length : 0,
    providerTextLength: text?.length ?? 0,
    sourceProviderUnitId: isSource ? event.providerUnitId : event.sourceProviderUnitId,
    translationProviderUnitId: isTranslation ? event.providerUnitId : event.translationProviderUnitId,
    connectionGeneration: link.generation,
  });
}
