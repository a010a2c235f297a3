// What a conversation shows of sentences that follow each other quickly, as in every sale.
import { accountRefusalIn } from '../../../../desktop/src/shared/providers/account-refusal.ts';
import { asRecord, isOneOf, textOf } from '../../../../desktop/src/shared/values.ts';
import { textOfEvent } from '../../../../desktop/ui/session/provider-events/provider-event.ts';
import { isEmptyTranslationFinal } from '../../../../desktop/ui/session/provider-events/provider-text.ts';
import { CHUNK_MS } from '../dialogues.ts';
import { describeEnding, wordsOf, type Conversation } from './conversation.ts';
import { errorsIn, eventsOf, letters, list, NOT_SEEN, sight, type Evidence, type Sight } from './observations.ts';
import { shortSentences, spokenSentences } from './speech.ts';

/** So many calls Qwen allows, and leaves open whether an answer is one. */
const CALLS_A_MINUTE = 10;
/** A service that writes down less has left something out. Else it has taken two sentences for one. */
const WRITTEN_SHARE = 0.8;
/** By then it has noticed that the next sentence has begun. */
const NOTICED_MS = 1000;
const ENDLESS = 'never done';
const BROKEN_OFF = ['cancelled', 'incomplete', ENDLESS];

/** One that is missing among more than ten has another reason than the limit. */
export function answersWithinAMinute({ real }: Evidence): Sight {
  const fromMs = real.speechAtMs + shortSentences[0]!.startMs;
  if (!(real.endedAtMs >= fromMs)) return NOT_SEEN;
  const isLater = ({ atMs }: { readonly atMs: number }) => atMs >= fromMs;
  const answered = eventsOf(real, 'translation_final').filter(
    (event) => isLater(event) && !isEmptyTranslationFinal(event),
  );
  const seen = `${answered.length} answers to ${shortSentences.length} sentences`;
  if (answered.length > CALLS_A_MINUTE) return sight(true, seen);

  const reasons = [...errorsIn(real).filter(isLater).map(wordsOf), real.isWhole ? '' : describeEnding(real)];
  const refusal = reasons.find((reason) => accountRefusalIn(reason) === 'quota');
  if (refusal) return sight(false, `${seen}: ${refusal}`);
  // Then the silence is to blame, or the connection.
  if (answered.length === 0 || Number.isNaN(real.finishAtMs)) return sight(null, seen);
  const said = letters(shortSentences.map(({ text }) => text).join(''));
  const written = eventsOf(real, 'source_final').filter(isLater);
  const isWritten = letters(written.map(textOfEvent).join('')).length >= WRITTEN_SHARE * said.length;
  return isWritten && answered.length >= written.length
    ? sight(null, `it takes them for ${written.length} sentences`)
    : sight(false, seen);
}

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
