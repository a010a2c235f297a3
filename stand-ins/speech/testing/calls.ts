// A stand-in and a client that talks to it, for the length of one test.
import type { TestContext } from 'node:test';
import { mandarinSentences } from '../../../tests/fixtures/speech/mandarin.ts';
import { converse, type Client, type Dialogue } from '../client/client.ts';
import { saleScript } from '../script.ts';
import type { StandIn, StandInOptions } from '../server.ts';

export const firstSentence = saleScript().sentences[0]!;

/** What a client says to a translation service, or asks of a voice service, to get the first sentence. */
export const oneSentence = { speech: mandarinSentences[0]!.sound, texts: [firstSentence.translation] };

interface CallOptions {
  /** The name under which the service is dialled. Qwen's hosts differ. */
  readonly host?: string;
  readonly key?: string;
  readonly now?: () => number;
}

export async function serve<Request>(
  t: TestContext,
  start: (options: StandInOptions) => Promise<StandIn<Request>>,
  options: StandInOptions = {},
) {
  const server = await start({ timeScale: 0, ...options });
  t.after(server.close);
  const call = (dialogue: Dialogue, { host, key = 'stand-in-key', now }: CallOptions = {}) => {
    const headers = { ...dialogue.headers(key), ...(host && { Host: host }) };
    return converse(server.url, dialogue, { ca: server.certificate.cert, headers, now });
  };
  return { server, call };
}

export const eventsOf = ({ heard }: Client) => heard.map(({ event }) => event);
export const heardAs = ({ heard }: Client, wanted: string) => heard.filter(({ event }) => event === wanted);
export const textsOf = (client: Client, event: string) => heardAs(client, event).map(({ text }) => text);
