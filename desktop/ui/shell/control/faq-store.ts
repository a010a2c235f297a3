// The seller's frequent questions and their answers, kept on this computer for each account.
import { asRecord, parseJson } from '../../../src/shared/values.ts';
import { readLocalText, writeLocalText } from '../../dom/local-storage.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import type { FaqEntry, ShellControl } from './shell-control.ts';

/** The two lengths count after trimming. */
export const FAQ_LIMITS = { entries: 30, question: 30, answer: 300 } as const;

const KEY_PREFIX = 'tingfan.shell.faq.v1:';
const CANNOT_SAVE = '这台电脑暂时不能保存，请稍后再试。';

/** The trimmed text, or the empty text when it is none or too long. */
function fittingText(value: unknown, maxLength: number): string {
  const text = typeof value === 'string' ? value.trim() : '';
  return text.length <= maxLength ? text : '';
}

export function sanitizeFaqEntries(value: unknown): FaqEntry[] {
  if (!Array.isArray(value)) return [];
  return value
    .map(asRecord)
    .map(({ question, answer }) => ({
      question: fittingText(question, FAQ_LIMITS.question),
      answer: fittingText(answer, FAQ_LIMITS.answer),
    }))
    .filter(({ question, answer }) => question && answer)
    .slice(0, FAQ_LIMITS.entries);
}

export function validateFaqEntries(entries: readonly FaqEntry[]): FaqEntry[] {
  const valid = sanitizeFaqEntries(entries);
  if (valid.length !== entries.length)
    throw new Error('常见问答最多 30 条，问题不超过 30 字、回答不超过 300 字，都要填写。');
  return valid;
}

export function faqControl({ account, alerts }: Pick<RendererState, 'account' | 'alerts'>) {
  const shellFaqStorageKey = () => KEY_PREFIX + account.requireSignedIn();

  /** What cannot be read is kept beside the list, and told once: the next save would overwrite it. */
  function readFaq(key: string): FaqEntry[] {
    const { text } = readLocalText(key);
    const stored = parseJson(text ?? '[]');
    const entries = sanitizeFaqEntries(stored);
    if (!Array.isArray(stored) || stored.length > entries.length) {
      alerts.raise('faq-damaged');
      if (writeLocalText(`${key}.damaged`, text!)) writeLocalText(key, JSON.stringify(entries));
    }
    return entries;
  }

  return {
    async listFaq() {
      return account.signedInAccountId === null ? [] : readFaq(shellFaqStorageKey());
    },
    async saveFaq(entries) {
      if (!readLocalText(KEY_PREFIX).readable) throw new Error(CANNOT_SAVE);
      const saved = writeLocalText(shellFaqStorageKey(), JSON.stringify(validateFaqEntries(entries)));
      if (!saved) throw new Error(CANNOT_SAVE);
    },
  } satisfies Partial<ShellControl>;
}
