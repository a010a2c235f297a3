// A stand-in of the maker's membership service, for development and for every test that needs a sign-in.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { readJson, writeJsonAtomic } from '../../desktop/src/base/durable-json.ts';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import { asRecord, parseJson } from '../../desktop/src/shared/values.ts';
import { accountRoutes } from './account-routes.ts';
import { legalRoutes } from './legal-routes.ts';
import { moneyRoutes } from './money-routes.ts';
import { hasOnlyKnownFields } from './request-fields.ts';
import { refuse, Refusal, type Call, type Routes } from './routes.ts';
import { sessionRoutes } from './session-routes.ts';
import { freshState, type MembershipState, type RequestFault } from './state.ts';
import { ticketRoutes } from './ticket-routes.ts';
import { walletRoutes } from './wallet-routes.ts';

export interface MembershipServiceOptions {
  readonly port?: number;
  readonly now?: () => number;
  /** Keeps the state from run to run. It holds digests, never a password or a token. */
  readonly file?: string;
  /** Of the provider's keys, for platform sessions. They replace the stored ones. */
  readonly pins?: readonly string[];
  /** Gets each verification code in place of an SMS. */
  readonly print?: (line: string) => void;
}

export interface MembershipService {
  readonly url: string;
  readonly state: MembershipState;
  /** From now on the returned list gets each request whole. The state keeps only its route. */
  watchRequests(): readonly string[];
  close(): Promise<unknown>;
}

interface Answer {
  readonly status: number;
  readonly content: Blob;
}

const routes: Routes = {
  ...accountRoutes,
  ...legalRoutes,
  ...sessionRoutes,
  ...ticketRoutes,
  ...moneyRoutes,
  ...walletRoutes,
};

const patterns = Object.keys(routes).map((route) => ({
  route,
  pattern: new RegExp(`^${route.replace(' ', ' /api/v1/').replaceAll(':id', '([\\w-]+)')}$`),
}));

function routeOf({ method, url }: IncomingMessage): { route: string; ids: string[] } {
  const line = `${method} ${url}`;
  const found = patterns.find(({ pattern }) => pattern.test(line));
  return found ? { route: found.route, ids: found.pattern.exec(line)!.slice(1) } : { route: line, ids: [] };
}

const json = (value: object) => new Blob([JSON.stringify(value)], { type: 'application/json' });

function answerOf(route: string, call: Call, fault: RequestFault | undefined): Answer {
  try {
    if (fault && 'code' in fault) refuse(fault.code, fault.status, fault.retryAfterSeconds);
    const respond =
      route === 'GET /ready' ? () => ({ ready: true }) : (routes[route] ?? refuse('INVALID_REQUEST', 404));
    if (!hasOnlyKnownFields(route, call.body)) refuse('INVALID_REQUEST');
    const result = respond(call);
    return { status: 200, content: result instanceof Blob ? result : json(result) };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { message: code, status, retryAfterSeconds: retry_after_seconds } = error;
    return { status, content: json({ error: { code, retry_after_seconds } }) };
  }
}

export async function startMembershipService(options: MembershipServiceOptions = {}): Promise<MembershipService> {
  const { port = 0, now = Date.now, file, print = console.log } = options;
  const state: MembershipState = { ...freshState(), ...asRecord(file && readJson(file, null)), next: {}, requests: [] };
  if (options.pins) state.platform.pins = [...options.pins];

  let watched: string[] | undefined;

  function save(): void {
    if (file) writeJsonAtomic(file, { ...state, next: undefined, requests: undefined });
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const bytes = await buffer(request);
    const { route, ids } = routeOf(request);
    const fault = state.next[route];
    delete state.next[route];
    state.requests.push(route);
    watched?.push([request.url, ...request.rawHeaders, bytes].join('\n'));
    const body = asRecord(parseJson(bytes.toString()));
    if (fault && 'lostUntil' in fault) {
      await fault.lostUntil;
      return void response.destroy();
    }
    const call = { state, url, now: now(), headers: request.headers, ids, body, bytes, print };
    const { status, content } = answerOf(route, call, fault);
    if (request.method !== 'GET') save();
    if (fault && 'drop' in fault) return void response.destroy();
    if (fault && 'raw' in fault) return void response.writeHead(fault.status ?? 200).end(fault.raw);
    if (fault && 'until' in fault) await fault.until;
    response.writeHead(status, { 'content-type': content.type }).end(await content.bytes());
  }

  const server = createServer((request, response) => {
    // A kept connection that outlived a restart of the stand-in would fail the first request after it.
    response.setHeader('connection', 'close');
    response.setHeader('date', new Date(now()).toUTCString());
    serve(request, response).catch((error: unknown) => {
      if (!request.readableAborted) console.error(error);
      response.destroy();
    });
  });
  const url = `http://127.0.0.1:${await listenLocally(server, port)}`;
  save();

  const close = () => new Promise((closed) => server.close(closed).closeAllConnections());

  return Object.freeze({ url, state, watchRequests: () => (watched ??= []), close });
}
