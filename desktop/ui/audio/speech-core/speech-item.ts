// One utterance and its state, from queued text to played speech. Every change of state returns a new record.
import { collapseWhitespace } from '../../../src/shared/text.ts';

export type SpeechItemState = 'queued' | 'synthesizing' | 'ready' | 'playing' | 'finished' | 'dropped' | 'failed';

export interface SpeechItem {
  readonly id: string;
  readonly sourceText: string;
  readonly translatedText: string;
  readonly provider: string;
  readonly state: SpeechItemState;
  readonly createdAtMs: number;
  readonly synthesisStartedAtMs?: number;
  /**
   * Stays unset when playback starts straight from synthesis, which the transitions allow.
   */
  readonly readyAtMs?: number;
  readonly playbackStartedAtMs?: number;
  readonly playbackEndedAtMs?: number;
  readonly droppedAtMs?: number;
  readonly dropReason?: string;
  readonly failedAtMs?: number;
  readonly errorMessage?: string;
}

export interface SpeechItemText {
  readonly id?: string;
  readonly sourceText?: string;
  readonly translatedText: string;
}

/** The states that may follow each state, and the field that records when it was entered. */
const states = {
  queued: { next: ['synthesizing', 'dropped', 'failed'], enteredAt: 'createdAtMs' },
  synthesizing: { next: ['ready', 'playing', 'dropped', 'failed'], enteredAt: 'synthesisStartedAtMs' },
  ready: { next: ['playing', 'dropped', 'failed'], enteredAt: 'readyAtMs' },
  playing: { next: ['finished', 'failed'], enteredAt: 'playbackStartedAtMs' },
  finished: { next: [], enteredAt: 'playbackEndedAtMs' },
  dropped: { next: [], enteredAt: 'droppedAtMs' },
  failed: { next: [], enteredAt: 'failedAtMs' },
} as const satisfies Record<SpeechItemState, { next: readonly SpeechItemState[]; enteredAt: keyof SpeechItem }>;

/**
 * An item is final when no state may follow its own, so this needs no list of its own to keep in
 * step.
 */
export const isFinalSpeechItem = (item: SpeechItem) => states[item.state].next.length === 0;

/**
 * Throws for a text that is blank once its whitespace is collapsed, so that no silent item gets an
 * id or enters a queue.
 */
export function createSpeechItem(fields: SpeechItemText & { provider: string; nowMs?: number }): SpeechItem {
  const translatedText = collapseWhitespace(fields.translatedText);
  if (!translatedText) throw new Error('Speech item translatedText cannot be empty');
  return {
    id: fields.id ?? crypto.randomUUID(),
    sourceText: collapseWhitespace(fields.sourceText ?? ''),
    translatedText,
    provider: fields.provider,
    state: 'queued',
    createdAtMs: fields.nowMs ?? Date.now(),
  };
}

/**
 * Throws on a forbidden step and leaves the given item as it was. The reason is kept just for
 * dropped and failed items, each with a default, and is ignored for other states.
 */
export function transitionSpeechItem(
  item: SpeechItem,
  state: SpeechItemState,
  nowMs: number,
  reason?: string,
): SpeechItem {
  const from = states[item.state];
  const allowed: readonly SpeechItemState[] = from.next;
  if (!allowed.includes(state)) throw new Error(`Illegal speech item transition: ${item.state} -> ${state}`);
  // The field is set for any item built here, since creation and each transition record the time
  // of the state they enter. Equal times pass: an item ready at 120 may play at 120, but not at
  // 119.
  if (nowMs < item[from.enteredAt]!) throw new Error('Speech item timestamps must be monotonic');
  // The old times are carried along, and the field to write is looked up from the new state.
  return {
    ...item,
    state,
    [states[state].enteredAt]: nowMs,
    ...(state === 'dropped' && { dropReason: reason ?? 'queue_capacity' }),
    ...(state === 'failed' && { errorMessage: reason ?? 'unknown_error' }),
  };
}
