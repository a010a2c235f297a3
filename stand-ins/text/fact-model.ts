// Plays the context memory's model: a source gives one fact for each kind of attribute word that it holds.
import { asRecord, parseJson, textOf } from '../../desktop/src/shared/values.ts';
import type { ChatRequest } from './model.ts';

export const FACT_MODEL = 'qwen3-30b-a3b-instruct-2507';

const ATTRIBUTE_WORDS = {
  model: /型号/,
  color: /颜色|[红黄蓝绿黑白灰粉]色/,
  size: /容量|尺寸|尺码|重量|毫升|厘米/,
  material: /材质|面料|不锈钢|纯棉|陶瓷|玻璃/,
  feature: /防水|防漏|便携|透气/,
  usage: /适用于|适合|用法/,
  packaging: /包装|礼盒/,
};

/**
 * A text of several lines names its subject in the first one. A single line is cut at its first 的
 * or 是, so "杯子的颜色是红色" has the subject "杯子". Without a subject, as with empty text, the source
 * gives no facts.
 */
function factsOf(source: unknown) {
  const { sourceId, productId, text } = asRecord(source);
  const lines = textOf(text).split('\n');
  const subject = lines.length > 1 ? lines[0] : lines[0]?.split(/[的是]/)[0];
  const clauses = textOf(text).split(/[，。；！？\n]/);
  return Object.entries(ATTRIBUTE_WORDS).flatMap(([category, word]) => {
    // Only the first clause that matches counts, so a source gives at most one fact of each
    // category. The quote stays word for word what the text holds, without the punctuation around
    // it.
    const quote = clauses.find((clause) => word.test(clause));
    return subject && quote ? [{ sourceId, productId, subject, category, quote, certainty: 'explicit' }] : [];
  });
}

export function answerWithFacts({ messages, body }: ChatRequest): string {
  const requirements = {
    'two messages': messages.length === 2,
    'the word "json" in a message': messages.some(({ content }) => /json/i.test(content)),
    'stream false': body.stream === false,
    'a response_format of type "json_object"': asRecord(body.response_format).type === 'json_object',
    'enable_thinking false': body.enable_thinking === false,
  };
  // The first requirement that fails is named in the error, its key completing the sentence. The
  // length check is also what makes `messages[1]!` below hold.
  for (const [what, holds] of Object.entries(requirements)) if (!holds) throw new Error(`This model needs ${what}.`);
  const { sources } = asRecord(parseJson(messages[1]!.content));
  return JSON.stringify({ facts: Array.isArray(sources) ? sources.flatMap(factsOf) : [] });
}
