// Cleans a provider's texts and ids, and joins the pieces of a growing text.
import { collapseWhitespace } from '../../../src/shared/text.ts';
import { textOfEvent, type NormalizedProviderEvent } from './provider-event.ts';

export function normalizeProviderText(value: unknown): string {
  return typeof value === 'string' ? collapseWhitespace(value) : '';
}

/** Returns undefined unless the trimmed text has 1 to `maximum` characters and no control character. */
export function safeProviderId(value: unknown, maximum = 256): string | undefined {
  const id = typeof value === 'string' ? value.trim() : '';
  return id && id.length <= maximum && !/[\u0000-\u001f\u007f]/.test(id) ? id : undefined;
}

export function needsJoiningSpace(before: string, after: string): boolean {
  return /[A-Za-z0-9,.!?;:]/.test(before.slice(-1)) && /^[A-Za-z0-9]/.test(after);
}

/** What `next` adds to `text` as a new sentence. Both are normalized; the last character of `text` is enough. */
export function joinedAddition(text: string, next: string): string {
  return needsJoiningSpace(text, next) ? ` ${next}` : next;
}

/** What `next` adds to `text` when it may repeat its end. An end of `text` as long as `next` is enough. */
export function overlapAddition(text: string, next: string): string {
  if (text.endsWith(next)) return '';
  if (next.startsWith(text)) return next.slice(text.length);
  for (let overlap = Math.min(text.length, next.length); overlap >= 2; overlap--)
    if (text.endsWith(next.slice(0, overlap))) return next.slice(overlap);
  return joinedAddition(text, next);
}

export function mergeOverlappingText(before: string | undefined, after: string | undefined): string {
  const text = normalizeProviderText(before);
  return text + overlapAddition(text, normalizeProviderText(after));
}

export function isEmptyTranslationFinal(event: NormalizedProviderEvent): boolean {
  return event.kind === 'translation_final' && !textOfEvent(event).trim();
}
