// The last minute of a session's sentences. Only a store that has no live context keeps it.

export const WORKING_CONTEXT_WINDOW_MS = 60_000;
const MAX_SENTENCES = 24;
const MAX_CHARS = 4000;

export interface RecentSentence {
  readonly text: string;
  readonly atMs: number;
}

export const charsOf = (recent: readonly RecentSentence[]) => recent.reduce((sum, { text }) => sum + text.length, 0);

export function pruned(recent: readonly RecentSentence[], nowMs: number): RecentSentence[] {
  const kept = recent.filter(({ atMs }) => nowMs - atMs <= WORKING_CONTEXT_WINDOW_MS).slice(-MAX_SENTENCES);
  while (kept.length > 1 && charsOf(kept) > MAX_CHARS) kept.shift();
  return kept;
}

export function withSentence(recent: readonly RecentSentence[], sentence: RecentSentence): RecentSentence[] {
  return pruned(recent.at(-1)?.text === sentence.text ? recent : [...recent, sentence], sentence.atMs);
}
