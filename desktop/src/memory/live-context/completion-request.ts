// The one form of request that the organizer makes, the tokenizer counts and the text client sends.
import { hasExactly } from './buffer/source-rules.ts';

export const MAX_PROMPT_TOKENS = 6000;
export const MAX_OUTPUT_TOKENS = 1500;
export const MAX_CONTENT_CHARS = 32_768;

export type Prompt = readonly [
  { readonly role: 'system'; readonly content: string },
  { readonly role: 'user'; readonly content: string },
];

export interface CompletionRequest {
  readonly messages: Prompt;
  readonly maxOutputTokens: number;
  readonly temperature: 0;
  readonly signal?: AbortSignal;
}

/** Resolves with the assistant's text. */
export type Complete = (request: CompletionRequest) => Promise<string>;

/** Judges the form only; each user has its own rule for the contents. */
export function isPrompt(messages: unknown): boolean {
  if (!Array.isArray(messages) || Object.keys(messages).length !== 2) return false;
  return ['system', 'user'].every((role, index) => {
    const message: unknown = messages[index];
    return hasExactly(message, ['role', 'content']) && message.role === role;
  });
}

/** Whether the request has the given keys, perhaps a signal, and nothing else. */
export function isRequestWith(request: unknown, keys: readonly string[]): boolean {
  if (!hasExactly(request, [...keys, 'signal'])) return hasExactly(request, keys);
  return request.signal === undefined || request.signal instanceof AbortSignal;
}

/** A cancellation is told from other failures by its name, as the platform's own is. */
export const asAbortError = <Failure extends Error>(error: Failure) => Object.assign(error, { name: 'AbortError' });
