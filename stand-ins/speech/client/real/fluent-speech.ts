// What a conversation shows of sentences that follow each other quickly, as in every sale.
import { asRecord, isOneOf, textOf } from '../../../../desktop/src/shared/values.ts';
import { CHUNK_MS } from '../dialogues.ts';
import type { Conversation } from './conversation.ts';
import { list, NOT_SEEN, sight, type Evidence, type Sight } from './observations.ts';
import { spokenSentences } from './speech.ts';

/** By then it has noticed that the next sentence has begun. */
const NOTICED_MS = 1000;
const ENDLESS = 'never done';
const BROKEN_OFF = ['cancelled', 'incomplete', ENDLESS];

interface Answer {
  /** The sentence that it translates, under Qwen's id. */
  readonly source?: string;
  readonly status: string;
  readonly begunAtMs: number;
  readonly endedAtMs: number;
}

function answersIn({ heard, events, isWhole }: Conversation): readonly Answer[] {
  return heard.flatMap(({ event, fields, atMs }) => {
    const { id } = asRecord(fields?.response);
    if (event !== 'response.created') return [];
    const end = heard.find((other) => other.event === 'response.done' && asRecord(other.fields?.response).id === id);
    const item = heard.find((other) => other.fields?.response_id === id && other.fields?.item_id)?.fields?.item_id;
    // The page also takes the source text within an answer for that answer's, where Qwen does not say so.
    const links = events.filter(({ kind }) => kind === 'source_translation_link');
    const link = links.find(({ translationProviderUnitId }) => translationProviderUnitId === item);
    const status = end || !isWhole ? textOf(asRecord(end?.fields?.response).status) : ENDLESS;
    return { source: link?.sourceProviderUnitId, status, begunAtMs: atMs, endedAtMs: end?.atMs ?? Infinity };
  });
}

/** How long each answer went on after the next sentence had begun; the others are left out. */
function overlapsIn(real: Conversation) {
  return answersIn(real).flatMap((answer) => {
    // A sentence begins somewhere in a chunk, which is sent as a whole.
    const beginnings = spokenSentences.map(({ startMs }) => real.speechAtMs + startMs - CHUNK_MS);
    const nextAtMs = beginnings.find((atMs) => atMs > answer.begunAtMs) ?? Infinity;
    return answer.endedAtMs > nextAtMs ? { ...answer, overlapMs: answer.endedAtMs - nextAtMs } : [];
  });
}

export function brokenOff({ real }: Evidence): Sight {
  const overlaps = overlapsIn(real);
  const broken = overlaps.filter(({ status }) => isOneOf(status, BROKEN_OFF));
  if (broken.length > 0)
    return sight(
      false,
      `no: ${broken.length} of ${overlaps.length} are ${list(broken.map(({ status }) => `"${status}"`))}`,
    );
  const whole = overlaps.filter(({ status, overlapMs }) => status === 'completed' && overlapMs >= NOTICED_MS);
  return whole.length > 0 ? sight(true, `yes: ${whole.length} went on to their end`) : NOT_SEEN;
}

export function sentAnew({ real }: Evidence): Sight {
  const answers = answersIn(real);
  const broken = answers.filter(({ status }) => isOneOf(status, BROKEN_OFF));
  if (broken.length === 0) return real.isWhole ? sight(true, 'none was broken off') : NOT_SEEN;
  if (broken.some(({ source }) => !source)) return sight(null, 'it does not say what they translate');
  const anew = broken.filter((one) =>
    answers.some((other) => other.source === one.source && other.begunAtMs > one.begunAtMs),
  );
  return sight(anew.length === 0, `${anew.length} of ${broken.length}`);
}
