// DashScope's chat-completions endpoint, over TLS on the loopback address. The request's `model` chooses who answers.
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import { text } from 'node:stream/consumers';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import { errorMessage } from '../../desktop/src/shared/errors.ts';
import { sleep } from '../../desktop/src/shared/timers.ts';
import { asRecord, parseJson, textOf, type PlainRecord } from '../../desktop/src/shared/values.ts';
import { createCertificate, type Certificate } from '../certificate.ts';
import { answerWithFacts, FACT_MODEL } from './fact-model.ts';
import type { ChatRequest, TextModel } from './model.ts';
import { FAULTY_REPLIES, healthyReply, sendError, type TextFault } from './replies.ts';
import { answerWithTranslation, TRANSLATION_MODEL } from './translation-model.ts';

const PATH = '/compatible-mode/v1/chat/completions';

const TRANSLATION_MS = 300;

const MODELS = new Map<string, TextModel>([
  [FACT_MODEL, answerWithFacts],
  [TRANSLATION_MODEL, answerWithTranslation],
]);

export interface TextStandInOptions {
  readonly certificate?: Certificate;
  readonly port?: number;
  /** Multiplies the time that a translation takes: 1 is about the real pace. Default: 0, at once. */
  readonly timeScale?: number;
  /** False for a long run: requests are not kept. */
  readonly remember?: boolean;
}

export interface TextRequest extends ChatRequest {
  readonly headers: IncomingHttpHeaders;
}

/**
 * Messages that are not an array become an empty list, which both models refuse, so the client
 * gets status 400.
 */
function messagesOf({ messages }: PlainRecord): ChatRequest['messages'] {
  const records = Array.isArray(messages) ? messages.map(asRecord) : [];
  return records.map(({ role, content }) => ({ role: textOf(role), content: textOf(content) }));
}

export async function startTextStandIn(options: TextStandInOptions = {}) {
  const { certificate = createCertificate(), remember = true, timeScale = 0 } = options;
  const requests: TextRequest[] = [];
  /** What the coming requests will suffer, one each; a test may push more at any time. */
  const faults: (TextFault | { content: string })[] = [];

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url, headers } = incoming;
    const body = asRecord(parseJson(await text(incoming)));
    const request = { headers, body, messages: messagesOf(body) };
    // Kept before the checks below, so a test also sees the requests that were refused for their
    // path, key or model.
    if (remember) requests.push(request);
    if (method !== 'POST' || url !== PATH) return sendError(response, 404);
    if (!/^Bearer \S+$/.test(headers.authorization ?? '')) return sendError(response, 401, 'No API key was given.');
    const model = textOf(body.model);
    const answerOf = MODELS.get(model);
    if (!answerOf) return sendError(response, 404, `The model "${model}" does not exist.`);

    const promptTokens = Math.ceil(JSON.stringify(request.messages).length / 2);
    // The model answers before a fault is taken. A request that it refuses throws here and gets
    // status 400, and the fault waits for the next request that is answered.
    const answer = { model, content: answerOf(request), promptTokens };
    // Taken before the sleep, so that a translation still waiting has already claimed its fault
    // and a later request can't get it. With `timeScale` 0.5 the wait is 150 ms.
    const fault = faults.shift();
    if (model === TRANSLATION_MODEL && timeScale > 0) await sleep(TRANSLATION_MS * timeScale);
    // A named fault picks its reply. An object with `content` replaces the model's text in a
    // healthy reply, and undefined, when the queue is empty, spreads to nothing. The prompt tokens
    // stay those of the request.
    if (typeof fault === 'string') FAULTY_REPLIES[fault](response, answer);
    else healthyReply(response, { ...answer, ...fault });
  }

  const server = createServer(certificate, (incoming, response) => {
    // Whatever `serve` throws ends here, including the refusals of the models, whose message
    // becomes that of the error reply.
    serve(incoming, response).catch((error: unknown) => sendError(response, 400, errorMessage(error)));
  });
  const port = await listenLocally(server, options.port);

  // `close` alone would wait for open connections, and a reply such as "silence" never ends its
  // own. Closing them all lets the promise resolve.
  const close = () => new Promise((closed) => server.close(closed).closeAllConnections());

  // The freeze is shallow: `requests` and `faults` are the very arrays that `serve` uses, so a
  // test can read the one and push to the other while the server runs.
  return Object.freeze({ url: `https://127.0.0.1:${port}${PATH}`, port, certificate, requests, faults, close });
}
