// Talks with the real services and with our stand-ins at the same time, and prints what differs.
import { accountRefusalIn } from '../../../../desktop/src/shared/providers/account-refusal.ts';
import { sleep, systemTimers } from '../../../../desktop/src/shared/timers.ts';
import { saleScript } from '../../script.ts';
import { seconds } from '../notes.ts';
import { speechServices, type SpeechService, type SpeechServiceId } from '../services.ts';
import type { Access, ProviderAccess } from './access.ts';
import {
  describeEnding,
  hold,
  holdInTurn,
  isReady,
  reasonOf,
  type Conversation,
  type Said,
  type Timing,
} from './conversation.ts';
import { readJapanese } from './japanese.ts';
import { speakOverMusic } from './music.ts';
import { tryNames } from './names.ts';
import type { Evidence } from './observations.ts';
import { answerLines, answersOf, sideBySide, summaryOf } from './report.ts';
import { CHOSEN_VOICE, conversationSpeech, shortSpeech, silence, spokenSentences } from './speech.ts';
import { createTurns } from './turns.ts';

/** By then every conversation has ended, whatever a service does. The start and the report need a few seconds more. */
const LIMIT_MS = 290_000;
/** By then the sentences before the silence are answered, so that more connections disturb no measurement. */
const MORE_AFTER_MS = silence.startMs + 10_000;
const LONGEST_LINE = 4000;
/** Sound in an event that we do not know. */
const LONG_DATA = /[\w+/]{200,}/g;

interface Result extends Evidence {
  readonly id: SpeechServiceId;
}

interface Refusal {
  readonly refusal: string;
}

/** The stand-in answers with what is said, so that both sides speak of the same. */
function sameForBoth() {
  const sale = saleScript();
  const sentences = spokenSentences.map(({ text }) => sale.sentences.find(({ source }) => source === text)!);
  const texts = sentences.slice(0, 3).map(({ translation }) => translation);
  return { said: { speech: conversationSpeech, texts }, script: { ...sale, sentences } };
}

async function ask(id: SpeechServiceId, access: Access, timing: Timing): Promise<Result> {
  const service: SpeechService = speechServices[id];
  const { script, ...same } = sameForBoth();
  const said = id === 'qwenTranslation' ? { ...same.said, voice: CHOSEN_VOICE } : same.said;
  const server = await service.start({ script, timers: timing.timers });
  const isAnswered = sleep(MORE_AFTER_MS, timing.timers);
  const [overMusic, standIn, real, names, japanese] = await Promise.all([
    speakOverMusic(id, access, timing),
    hold(service, { url: server.url, ca: server.certificate.cert }, said, timing),
    holdInTurn(service, access, said, timing),
    isAnswered.then(() => tryNames(id, access, timing)),
    isAnswered.then(() => readJapanese(id, access, timing)),
  ]);
  await server.close();
  return { id, overMusic, standIn, real, names, japanese };
}

function refusalOf({ name, keyVariable, hostVariable }: ProviderAccess, knock: Conversation): Refusal {
  const cause = reasonOf(knock) || `it closed with ${knock.code}`;
  if (/ENOTFOUND|EAI_AGAIN/.test(cause)) {
    const itsName = hostVariable ? `, and ${hostVariable}, which is part of the host's name` : '';
    return { refusal: `${name} is not found. Check the network${itsName}: ${cause}` };
  }
  const reasons = {
    authentication: `${name} refuses the key in ${keyVariable}, or what we ask for with it`,
    quota: `${name} refuses the account because its quota is used up`,
  };
  const reason = accountRefusalIn(cause);
  return { refusal: `${reason ? reasons[reason] : `${name} lets nobody in`}: ${cause}` };
}

async function meet(provider: ProviderAccess, timing: Timing): Promise<readonly Result[] | Refusal> {
  const services = Object.entries(provider.services) as [SpeechServiceId, Access][];
  // First without a word, so that a wrong key is refused once and not fifty times.
  const [id, access] = services[0]!;
  const nothing: Said = { speech: { ...shortSpeech, samples: new Int16Array() }, texts: [] };
  const knock = await holdInTurn(speechServices[id], access, nothing, timing);
  if (!knock.heard.some(isReady)) return refusalOf(provider, knock);
  return Promise.all(services.map(([each, itsAccess]) => ask(each, itsAccess, timing)));
}

/** It explains whatever was not seen. */
const breakOf = (talk: Conversation) =>
  talk.isWhole ? '' : `. The conversation broke off after ${seconds(talk.endedAtMs)}: ${describeEnding(talk)}`;

interface Options extends Omit<Timing, 'signal' | 'takeTurn'> {
  readonly print?: (line: string) => void;
}

/** Returns whether every provider let us in. */
export async function compareWithReal(
  providers: readonly ProviderAccess[],
  { print = console.log, timers = systemTimers, ...rest }: Options = {},
): Promise<boolean> {
  /** The only way out for whatever a service has said: it may quote the key, or send characters that steer a terminal. */
  function tell(line = ''): void {
    const short = line
      .slice(0, LONGEST_LINE)
      .replace(LONG_DATA, (data) => `${data.slice(0, 20)}… (${data.length} characters)`);
    const clean = providers.reduce((text, { conceal }) => conceal(text), short);
    print(clean.replace(/[\u0000-\u001f\u007f-\u009f]/g, ' '));
  }

  const names = providers.map(({ name }) => name).join(' and ');
  tell(
    `Talking with ${names} and with our stand-ins: speech over music, a few sentences, two minutes of silence, and more.`,
  );
  tell(
    `It takes about three minutes, never more than ${Math.ceil(LIMIT_MS / 60_000)}, and should cost about 10 US cents a provider.`,
  );

  const limit = new AbortController();
  const timing = { ...rest, timers, signal: limit.signal };
  const limitTimer = timers.setTimer(() => limit.abort(), LIMIT_MS);
  const met = await Promise.all(
    providers.map((provider) => meet(provider, { ...timing, takeTurn: createTurns(timing) })),
  );
  timers.clearTimer(limitTimer);

  const refusals = met.filter((one) => 'refusal' in one);
  const results = met.flatMap((one) => ('refusal' in one ? [] : one));
  for (const { refusal } of refusals) tell(refusal);
  const answers = results.flatMap(({ id, ...evidence }) => answersOf(id, evidence));
  for (const { id, real } of results) tell(`${speechServices[id].title}: ${summaryOf(answers, id)}${breakOf(real)}`);
  if (results.length > 0) ['', ...answerLines(answers)].forEach(tell);
  for (const { id, ...evidence } of results) {
    tell();
    tell(`${speechServices[id].title}, event by event`);
    sideBySide(id, evidence).forEach(tell);
  }
  return refusals.length === 0;
}
