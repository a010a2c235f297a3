// The one form into which every frame of either provider is turned.
import type { AccountRefusal } from '../../../src/shared/providers/account-refusal.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';

export type ProviderEventKind =
  | 'session_ready'
  | 'session_finished'
  | 'speech_started'
  | 'speech_stopped'
  | 'source_partial'
  | 'source_final'
  | 'translation_partial'
  | 'translation_final'
  | 'translation_cancelled'
  | 'source_translation_link'
  | 'audio_started'
  | 'audio'
  | 'audio_done'
  | 'error'
  | 'ignored';

/** What may be logged of a provider's error. Its message is never kept. */
export interface ProviderErrorMetadata {
  readonly providerErrorCode?: string;
  readonly providerErrorType?: string;
  readonly providerErrorParam?: string;
  readonly providerErrorCategory?: string;
  readonly providerErrorDetailLength?: number;
  readonly providerTraceId?: string;
  readonly providerRequestIdHash?: string;
  readonly providerErrorMessageHash?: string;
  readonly providerErrorEnvelope?: string;
  readonly accountRefusal?: AccountRefusal | null;
  readonly refusesSettings?: boolean;
}

/** Both are finite, and count the milliseconds of audio that the provider has received on this connection. */
export interface ProviderTimes {
  readonly startTimeMs?: number;
  readonly endTimeMs?: number;
}

export interface NormalizedProviderEvent extends ProviderErrorMetadata, ProviderTimes {
  readonly provider: ProviderId;
  readonly kind: ProviderEventKind;
  readonly rawType: string;
  /** The provider's id of the sentence that the event belongs to. Only Qwen sends one. */
  readonly providerUnitId?: string;
  /** Qwen's id of the answer whose text, voice or whole ends here. An ignored event says that all of it has come. */
  readonly answerId?: string;
  /** It belongs to the translation that is named next. A final source text may say so as well. */
  readonly sourceProviderUnitId?: string;
  readonly translationProviderUnitId?: string;
  /** Text that the provider has confirmed, on one line and trimmed. */
  readonly stableText?: string;
  /** It replaces the earlier provisional text, unless `provisionalMode` says that it is a piece to append. */
  readonly provisionalText?: string;
  readonly provisionalMode?: 'append';
  readonly audioBase64?: string;
  readonly errorMessage?: string;
  /** The session has ended because nobody was heard in it for long. */
  readonly heardNobody?: boolean;
  /**
   * An error that concerns what was said, and not the connection. It may name the translation that it broke off. Of a
   * cancelled translation: unless the seller has interrupted it.
   */
  readonly refusesSpeech?: boolean;
}

/** What an event's type contributes; the provider, the raw type and the times are added to it. */
export type EventContent = Omit<NormalizedProviderEvent, 'provider' | 'rawType'>;

export interface ProviderEventParser {
  /** Takes a frame's text, or a value that was already decoded. Never throws. */
  parse(frame: unknown): NormalizedProviderEvent;
  /** Forgets the sentences that a lost or replaced connection left unfinished. */
  discardOpenUnits(): void;
}

/** Returns null for an event that carries no text. */
export function textSideOf({ kind }: NormalizedProviderEvent): 'source' | 'translation' | null {
  if (kind === 'source_partial' || kind === 'source_final') return 'source';
  return kind === 'translation_partial' || kind === 'translation_final' ? 'translation' : null;
}

export function isFinalText({ kind }: NormalizedProviderEvent): boolean {
  return kind === 'source_final' || kind === 'translation_final';
}

/** The confirmed text, or else the provisional one. */
export function textOfEvent({ stableText, provisionalText = '' }: NormalizedProviderEvent): string {
  return stableText || provisionalText;
}

export function isAudioEvent({ kind }: NormalizedProviderEvent): boolean {
  return kind === 'audio_started' || kind === 'audio' || kind === 'audio_done';
}

/** Returns "start:end", or the empty text unless both times are known and in order. */
export function timingKey({ startTimeMs, endTimeMs }: ProviderTimes): string {
  const isSpan = startTimeMs !== undefined && endTimeMs !== undefined && endTimeMs >= startTimeMs;
  return isSpan ? `${startTimeMs}:${endTimeMs}` : '';
}
