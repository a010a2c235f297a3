// Refuses a translation that looks like a model's control text or a wrapped answer, before it can enter a reply.
import { plainLine } from '../../shared/text.ts';

// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

const LONGEST_TEXT = 1000;
/** Behind some translations, the model says that this was the end. */
const LAST_MARKS = /(?: ?<\|[^<|>]*\|>)+$/;

const CONTAMINATED_TRANSLATION_OUTPUT_PATTERNS = [
  ['provider-role-prefix', /^(?:system|developer|assistant|tool)\s*[:：]/i],
  ['provider-control-token', /<\|(?:[^<|>]*\|>|(?:im_start|im_end|system|developer|assistant|tool)_)/i],
  ['provider-tool-envelope', /^(?:```(?:json)?\s*)?\{[^{}]{0,400}"(?:role|tool_calls|function_call)"\s*:/i],
  ['provider-wrapper', /^(?:translation|translated text|翻译结果|译文)\s*[:：]/i],
] as const;

export interface PublicChatOutputAssessment {
  readonly ok: boolean;
  readonly code: string;
  /** Empty unless passed. */
  readonly text: string;
}

const refused = (code: string) => ({ ok: false, code, text: '' });

export function assessPublicChatTranslationOutput(output: unknown): PublicChatOutputAssessment {
  // Where the longest text ends, a mark would be cut in two.
  const text = plainLine(plainLine(output, 2 * LONGEST_TEXT).replace(LAST_MARKS, ''), LONGEST_TEXT);
  if (typeof output !== 'string' || !text) return refused('empty-output');
  if (CONTROL_CHARACTERS.test(output)) return refused('control-character');
  const [code] = CONTAMINATED_TRANSLATION_OUTPUT_PATTERNS.find(([, pattern]) => pattern.test(text)) ?? [];
  return code ? refused(code) : { ok: true, code: 'passed', text };
}
