// The order in which the events of one response must come, so that no audio is ever played under the wrong text.
import type { TtsResponseCapabilities } from './protocol.ts';
import type { TtsResponseEvent } from './server-events.ts';

/**
 * Holds what the rules need to know of the events so far. `providerResponseId` is null until
 * `response.created` fixes it for the rest of the response.
 */
export interface ResponseProgress {
  readonly providerPhase: 'awaiting_created' | 'receiving_audio' | 'audio_done';
  readonly providerResponseId: string | null;
  readonly audioDeltaCount: number;
}

export const awaitingResponse: ResponseProgress = {
  providerPhase: 'awaiting_created',
  providerResponseId: null,
  audioDeltaCount: 0,
};

export interface ResponseRules extends TtsResponseCapabilities {
  /**
   * Read here and filled by the session, which adds an id once its `response.done` was valid.
   */
  readonly completedIds: ReadonlySet<string>;
}

interface EventRule {
  readonly label: string;
  /** The only status that the event may carry. */
  readonly status: string;
  /**
   * Maps a phase to the fault of an event that comes in it. A phase that is missing here allows
   * the event.
   */
  readonly refusedIn: Partial<Record<ResponseProgress['providerPhase'], string>>;
  readonly needsAudio?: true;
}

const tooEarly = 'arrived before response.created';
const repeated = 'was duplicated or out of order';

/**
 * `response_done` is not refused while audio is arriving, because whether `audio_done` may be left
 * out depends on the server and is decided in `faultOf`.
 */
const eventRules: Record<TtsResponseEvent['type'], EventRule> = {
  response_created: {
    label: 'response.created',
    status: 'in_progress',
    refusedIn: { receiving_audio: repeated, audio_done: repeated },
  },
  audio: {
    label: 'response.audio.delta',
    status: 'in_progress',
    refusedIn: { awaiting_created: tooEarly, audio_done: 'arrived after response.audio.done' },
  },
  audio_done: {
    label: 'response.audio.done',
    status: 'completed',
    refusedIn: { awaiting_created: tooEarly, audio_done: 'was duplicated' },
    needsAudio: true,
  },
  response_done: {
    label: 'response.done',
    status: 'completed',
    refusedIn: { awaiting_created: tooEarly },
    needsAudio: true,
  },
};

/** What is wrong with the event, or null. `progress` is that of the running request, if there is one. */
export function responseViolation(
  event: TtsResponseEvent,
  progress: ResponseProgress | undefined,
  rules: ResponseRules,
): string | null {
  const fault = progress ? faultOf(event, progress, rules) : 'arrived without an active request';
  // A null fault passes through as null; otherwise the label goes in front, as in
  // `response.audio.done was duplicated`.
  return fault && `${eventRules[event.type].label} ${fault}`;
}

function faultOf({ type, responseId, status }: TtsResponseEvent, progress: ResponseProgress, rules: ResponseRules) {
  const rule = eventRules[type];
  // Asked first, so a second `response.created` is called duplicated whatever its id is.
  const outOfOrder = rule.refusedIn[progress.providerPhase];
  if (outOfOrder) return outOfOrder;
  if (!responseId) return 'omitted response id';
  if (rules.completedIds.has(responseId)) return 'reused a completed response id';
  // While no id is known, the id is compared with itself and so accepted. Once `r` is fixed, an
  // event for `other` fails.
  if (responseId !== (progress.providerResponseId ?? responseId)) return 'response id did not match the active request';
  if (rule.needsAudio && progress.audioDeltaCount === 0) return 'arrived before any audio delta';
  if (type === 'response_done' && rules.requireAudioDone && progress.providerPhase !== 'audio_done') {
    return 'arrived before response.audio.done';
  }
  // From here the status is missing or wrong. A missing one is a fault just where the server must
  // state it; a wrong one is a fault for each event, so `failed` on an audio event is reported.
  if (status === rule.status) return null;
  const needsStatus =
    (type === 'response_created' && rules.requireCreatedStatus) ||
    (type === 'response_done' && rules.requireCompletedStatus);
  if (needsStatus) return `did not report ${rule.status} status`;
  return status ? `reported unexpected status ${status}` : null;
}

/** Returns the progress after a valid event. */
export function afterResponseEvent(progress: ResponseProgress, event: TtsResponseEvent): ResponseProgress {
  // Valid audio cannot follow `audio_done`, so the phase does not fall back. After `response_done`
  // the session drops the request and this result with it.
  return {
    providerPhase: event.type === 'audio_done' ? 'audio_done' : 'receiving_audio',
    providerResponseId: event.responseId!,
    audioDeltaCount: progress.audioDeltaCount + (event.type === 'audio' ? 1 : 0),
  };
}
