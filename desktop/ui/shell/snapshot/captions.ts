// What the live screen shows to read: the last sentences, and the viewers' comments.
import { CAPTION_PLACEHOLDERS } from '../../messages/caption-placeholders.ts';
import type { ListedSentence } from '../../workbench/history/sentence-rows.ts';
import type { ShellCaption, ShellComment } from './shell-snapshot.ts';

const PLACEHOLDERS: readonly string[] = Object.values(CAPTION_PLACEHOLDERS);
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
export function describeCaptions(finished: readonly ListedSentence[], current: Line): ShellCaption[] {
  const earlier = finished
    .filter(({ translation }) => translation !== current.translation)
    .map(({ key, source, translation }) => ({ id: key, source, translation }));
  return isPlaceholderCaption(current) ? earlier : [...earlier, { id: 'current', ...current }];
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
