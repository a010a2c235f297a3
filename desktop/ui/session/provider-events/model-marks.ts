// Qwen's models sometimes write marks of their own into a text. This takes them out, also while one is still arriving.
import { normalizeProviderText } from './provider-text.ts';

const TAGS = ['<think>', '</think>', '<readable_unit_tag>', '</readable_unit_tag>'];
const MARK = new RegExp(String.raw`<\|[^<>|]{0,64}\|>|${TAGS.join('|')}`, 'g');
const BEGUN_MARK = /^<\|[^<>|]{0,64}\|?$/;
/** Where a text ends like this, it may as well be meant so. */
const ORDINARY_END = /^<\w?$|\s/;

/** Returns where a mark begins of which only the first characters are there, or the length of the text. */
function begunMarkAt(text: string): number {
  const at = text.lastIndexOf('<');
  const end = at < 0 ? '' : text.slice(at);
  return end && (BEGUN_MARK.test(end) || TAGS.some((tag) => tag.startsWith(end))) ? at : text.length;
}

/** While the text grows, what may become a mark is held back. The next event shows it if it does not. */
export function withoutMarks(text: string, { grows = false } = {}): string {
  if (!text.includes('<')) return text;
  const words = text.replace(MARK, '');
  const at = begunMarkAt(words);
  const isMeant = !grows && ORDINARY_END.test(words.slice(at));
  const kept = isMeant ? words : words.slice(0, at);
  return kept.length === text.length ? text : normalizeProviderText(kept);
}

/** For a growing text in two parts: a mark may begin in the settled one, and go on in the other. */
export function partsWithoutMarks(settled: string, provisional: string) {
  const at = begunMarkAt(settled);
  return {
    stableText: withoutMarks(settled.slice(0, at).trimEnd(), { grows: true }),
    provisionalText: withoutMarks(settled.slice(at) + provisional, { grows: true }),
  };
}
