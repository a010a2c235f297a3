// One conversation with one side, in real time, and the record of it. Every side is told the same.
import { accountRefusalIn } from '../../../../desktop/src/shared/providers/account-refusal.ts';
import { sleep, steadyNow, systemTimers } from '../../../../desktop/src/shared/timers.ts';
import type { NormalizedProviderEvent } from '../../../../desktop/ui/session/provider-events/provider-event.ts';
import type { mandarinSpeech } from '../../../../tests/fixtures/speech/mandarin.ts';
import { converse, type ClientOptions, type Dialogue, type Ending, type Heard, type Message } from '../client.ts';
import { CHUNK_MS, type Reading, type Speaking } from '../dialogues.ts';
import type { SpeechService } from '../services.ts';
import type { TakeTurn } from './turns.ts';

/** For the dial, and for each answer that the conversation waits for. */
const PATIENCE_MS = 15_000;
/** After the service's last word, so that it can close first. */
export const LINGER_MS = 1000;

export interface Side extends Pick<ClientOptions, 'ca'> {
  readonly url: string;
  /** Default: those for a stand-in. */
  readonly headers?: () => Record<string, string>;
}

export interface Said extends Omit<Speaking, 'pace'>, Reading {
  readonly speech: ReturnType<typeof mandarinSpeech>;
}

export interface Timing extends Pick<ClientOptions, 'timers' | 'now' | 'dial'> {
  /** Ends every conversation. */
  readonly signal: AbortSignal;
  /** Awaited before each connection to a real service. */
  readonly takeTurn: TakeTurn;
}

/** Its times count from the dial, and are NaN for what never came. */
export interface Conversation extends Ending {
  readonly heard: readonly Heard[];
  /** What the application makes of it. */
  readonly events: readonly (NormalizedProviderEvent & { readonly atMs: number })[];
  /** When the first sample was sent. */
  readonly speechAtMs: number;
  /** When all was said, and the service was asked to finish. */
  readonly finishAtMs: number;
  /** The service answered to the end. */
  readonly isWhole: boolean;
  readonly endedAtMs: number;
}

export const describeEnding = ({ code, failure }: Ending) => `${code} ${failure}`.trimEnd();
export const isRefusal = ({ event }: Message) => /error|failed/i.test(event);
/** An error may have no message, but a code. */
export const wordsOf = ({ text, fields }: Message) => text || JSON.stringify(fields);
export const isReady = ({ event }: Message) => /^session\.?(updated|started)$/i.test(event);

/** Why it failed, in the service's own words, if it gave any. */
export function reasonOf({ heard, failure }: Pick<Conversation, 'heard' | 'failure'>): string {
  const error = heard.find(isRefusal);
  return error ? wordsOf(error) : failure;
}

export const call = (side: Side, dialogue: Dialogue, timing: Timing, onHeard?: ClientOptions['onHeard']) =>
  converse(side.url, dialogue, {
    ...timing,
    ca: side.ca,
    headers: side.headers?.(),
    patienceMs: PATIENCE_MS,
    onHeard,
  });

export async function hold(service: SpeechService, side: Side, said: Said, timing: Timing): Promise<Conversation> {
  const { timers = systemTimers, now = steadyNow } = timing;
  const { samples, sampleRate } = said.speech;
  const chunks = Math.ceil((samples.length * 1000) / sampleRate / CHUNK_MS);
  const sinceStart = () => now() - startedAtMs;
  const times = { speechAtMs: NaN, finishAtMs: NaN };
  let sent = 0;
  let over = false;
  let isWhole = false;

  function finish(close: () => void): void {
    isWhole = true;
    void sleep(LINGER_MS, timers).then(close);
  }

  async function pace(): Promise<void> {
    if (sent++ === 0) times.speechAtMs = sinceStart();
    await sleep(Math.max(0, times.speechAtMs + sent * CHUNK_MS - sinceStart()), timers);
    // Nobody listens any more, so the rest is never said.
    if (over) await new Promise(() => {});
    if (sent === chunks) times.finishAtMs = sinceStart();
  }

  const dialogue = service.dialogue({ ...said, pace });
  const parse = service.createParser?.();
  const lingering: typeof dialogue = {
    ...dialogue,
    read: (frame) => ({ ...dialogue.read(frame), means: parse?.(frame) }),
    talk: (peer) => dialogue.talk({ ...peer, close: () => finish(peer.close) }),
  };
  // A refused session never starts, so there is nothing to wait for.
  const client = call(
    side,
    lingering,
    { ...timing, now },
    (message) => isRefusal(message) && !client.heard.some(isReady) && client.hangUp(),
  );
  const startedAtMs = now();
  const ending = await client.ended;
  over = true;
  const events = client.heard.flatMap(({ means, atMs }) => (means ? { ...means, atMs } : []));
  return { ...ending, ...times, isWhole, heard: client.heard, events, endedAtMs: sinceStart() };
}

/** For a real service. What it refuses as one connection too many begins once more when a minute has passed. */
export async function holdInTurn(
  service: SpeechService,
  side: Side,
  said: Said,
  timing: Timing,
): Promise<Conversation> {
  await timing.takeTurn();
  const talk = await hold(service, side, said, timing);
  const isOneTooMany = !talk.heard.some(isReady) && accountRefusalIn(reasonOf(talk)) === 'quota';
  return isOneTooMany && (await timing.takeTurn(true)) ? hold(service, side, said, timing) : talk;
}
