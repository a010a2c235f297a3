// What the live screen shows to read: the last sentences, and the viewers' comments.
import { CAPTION_PLACEHOLDERS, TRANSLATING, UNKNOWN_SOURCE } from '../../messages/caption-placeholders.ts';
import type { ListedSentence } from '../../workbench/history/sentence-rows.ts';
import type { ShellCaption, ShellComment } from './shell-snapshot.ts';

const PLACEHOLDERS: readonly string[] = [...Object.values(CAPTION_PLACEHOLDERS), TRANSLATING];
const MAX_COMMENTS = 50;

interface ListedChatItem {
  readonly id: string;
  /** Only the kind "chat" is a viewer's comment. */
  readonly kind: string;
  readonly nickname: string;
  readonly originalText: string;
  readonly translatedText: string;
  readonly translationError: string;
}

type Line = Omit<ShellCaption, 'id'>;

export function isPlaceholderCaption({ source, translation }: Line): boolean {
  return PLACEHOLDERS.includes(translation) && (source === '' || PLACEHOLDERS.includes(source));
}

/** `finished` holds the last two sentences. The current line keeps showing one of them until the next begins. */
export function describeCaptions(finished: readonly ListedSentence[], { source, ...current }: Line): ShellCaption[] {
  const translated = finished.filter(({ translation }) => translation === current.translation);
  // It came some seconds late. Below the sentence that is spoken by then, it would seem to be that one's.
  const isLate = translated.length > 0 && !translated.some((row) => [source, UNKNOWN_SOURCE].includes(row.source));
  const line = { source, translation: isLate ? TRANSLATING : current.translation };
  // A source may also come after its translation.
  const isTranslated = line.translation === TRANSLATING && finished.some((row) => row.source === source);
  const earlier = finished
    .filter(({ translation }) => translation !== line.translation)
    .map(({ key, ...texts }) => ({ id: key, ...texts }));
  return isPlaceholderCaption(line) || isTranslated ? earlier : [...earlier, { id: 'current', ...line }];
}

export function describeComments(newestFirst: readonly ListedChatItem[]): ShellComment[] {
  return newestFirst
    .filter(({ kind }) => kind === 'chat')
    .slice(0, MAX_COMMENTS)
    .map((item) => ({
      id: item.id,
      author: item.nickname,
      source: item.originalText,
      // Chinese and emojis come back as they were, and would be shown twice.
      translation: item.translatedText === item.originalText ? '' : item.translatedText,
      ...(item.translationError && { translationError: item.translationError }),
    }))
    .reverse();
}
