// The relay's two HTTP routes, and what can go wrong with their answers.
import type { IncomingHttpHeaders, ServerResponse } from 'node:http';
import { characterLength } from '../../desktop/src/shared/text.ts';
import { asRecord, parseJson, textOf } from '../../desktop/src/shared/values.ts';

export interface RelayRequest {
  readonly method: string;
  readonly url: URL;
  readonly headers: IncomingHttpHeaders;
  readonly body: string;
}

/** What the routes see of the relay. */
export interface RelayState {
  readonly plan: { tier: unknown; remaining: unknown; limit: unknown };
  knowsKey(url: URL): boolean;
  openSockets(): number;
  /** Returns the new message's id, or null without a live room. */
  post(channel: string, text: string): string | null;
}

type Answer = number | object;

function answerSend({ headers, body }: RelayRequest, relay: RelayState): Answer {
  const cookie = textOf(headers['x-cookie-header']);
  if (!['sessionid=', 'tt-target-idc='].every((name) => cookie.includes(name))) return 401;
  const { channel, text } = asRecord(parseJson(body));
  if (typeof channel !== 'string' || typeof text !== 'string' || !channel || !text || characterLength(text) > 150)
    return 400;
  if (relay.plan.tier === 'free' || relay.plan.tier === 'sandbox') return 403;
  const id = relay.post(channel, text);
  return id ? { delivered: true, msg_id: id, confirmed_via: 'room-echo' } : { delivered: false };
}

function answerRateLimits(_request: RelayRequest, relay: RelayState): Answer {
  const { tier, remaining, limit } = relay.plan;
  return { status_code: 0, data: { tier, api: { remaining }, websocket: { limit, current: relay.openSockets() } } };
}

const ROUTES = new Map([
  ['POST /chat-send', answerSend],
  ['GET /webcast/rate_limits', answerRateLimits],
]);

const JSON_TYPE = { 'Content-Type': 'application/json' };

const BROKEN_ANSWERS = {
  redirect: (response) => response.writeHead(307, { Location: '/elsewhere' }).end(),
  silence() {},
  'not-json': (response) => response.writeHead(200).end('<html>'),
  'endless-body': (response) => response.writeHead(200, JSON_TYPE).write('{"delivered":'),
  'lost-answer': (response) => response.destroy(),
} satisfies Record<string, (response: ServerResponse) => void>;

/**
 * A number is a status. With a promise, the request is carried out at once and answered when that resolves; of the named
 * faults only "lost-answer" carries it out.
 */
export type HttpFault = number | Promise<unknown> | keyof typeof BROKEN_ANSWERS;

export async function serveRequest(
  request: RelayRequest,
  response: ServerResponse,
  relay: RelayState,
  fault?: HttpFault,
): Promise<void> {
  const route = ROUTES.get(`${request.method} ${request.url.pathname}`);
  const carryOut = () => (route ? (relay.knowsKey(request.url) ? route(request, relay) : 401) : 404);
  if (fault === 'lost-answer') carryOut();
  if (typeof fault === 'string') return void BROKEN_ANSWERS[fault](response);
  const answer = typeof fault === 'number' ? fault : carryOut();
  await fault;
  if (typeof answer === 'number') response.writeHead(answer).end();
  else response.writeHead(200, JSON_TYPE).end(JSON.stringify(answer));
}
