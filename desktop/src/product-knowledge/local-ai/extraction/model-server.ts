// Starts the model server for one extraction, on a new port and with a new key, and talks to it.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { request, type IncomingMessage } from 'node:http';
import { createServer } from 'node:net';
import { readAtMost } from '../../../base/bounded-request.ts';
import { listenLocally } from '../../../base/listen-locally.ts';
import { unlessAborted, withDeadline } from '../../../shared/async.ts';
import { sleep, type Timers } from '../../../shared/timers.ts';
import { parseJson } from '../../../shared/values.ts';
import { MAX_RESPONSE_BYTES, startProcess, THREADS, type ChildProgram } from '../child-program.ts';
import { asFailure, failure } from '../failures.ts';

export const CONTEXT_TOKENS = 8192;
const HOST = '127.0.0.1';
const START_LIMIT_MS = 120_000;
const PROBE_LIMIT_MS = 1500;
const PROBE_PAUSE_MS = 350;
/** The server exits when another program has got its port first. On a busy machine that happens twice in a row. */
const MOST_STARTS = 3;

interface ServerAccess {
  readonly port: number;
  readonly key: string;
}

export type PostJson = (route: string, body: object) => Promise<unknown>;

async function freePort(): Promise<number> {
  const listener = createServer();
  const port = await listenLocally(listener);
  await once(listener.close(), 'close');
  return port;
}

/** Not `fetch`, which pools connections and may follow a proxy setting: the document must stay on this machine. */
async function requestJson({ port, key }: ServerAccess, path: string, body: object | undefined, signal: AbortSignal) {
  const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${key}` };
  const outgoing = request({ host: HOST, port, path, method: body ? 'POST' : 'GET', headers, agent: false, signal });
  try {
    const response = await new Promise<IncomingMessage>((resolve, reject) =>
      outgoing.on('response', resolve).on('error', reject).end(JSON.stringify(body)),
    );
    if (response.statusCode !== 200) throw failure('REQUEST_FAILED');
    const bytes = await readAtMost(response, MAX_RESPONSE_BYTES);
    if (!bytes) throw failure('OUTPUT_TOO_LARGE');
    const reply = parseJson(bytes.toString());
    if (reply === undefined) throw failure('OUTPUT_INVALID');
    return reply;
  } catch (error) {
    throw asFailure(error, 'REQUEST_FAILED');
  } finally {
    outgoing.destroy();
  }
}

function argumentsFor(model: string, port: number): string[] {
  return [
    ['--model', model],
    ['--host', HOST, '--port', `${port}`],
    ['--ctx-size', `${CONTEXT_TOKENS}`, '--threads', `${THREADS}`, '--n-gpu-layers', '0', '--parallel', '1'],
    ['--jinja', '--reasoning', 'off', '--reasoning-budget', '0', '--no-context-shift'],
    ['--no-webui', '--no-webui-mcp-proxy', '--log-disable'],
  ].flat();
}

/** Resolves to false when the program has gone. */
async function becomesHealthy(program: ChildProgram, access: ServerAccess, signal: AbortSignal, timers: Timers) {
  const probe = (limit: AbortSignal) => requestJson(access, '/health', undefined, limit);
  while (!program.hasFailed()) {
    try {
      await withDeadline(probe, { timeoutMs: PROBE_LIMIT_MS, timers, signal });
      return true;
    } catch {
      // While it loads the model, the server refuses connections or answers 503.
      await unlessAborted(() => sleep(PROBE_PAUSE_MS, timers), signal);
    }
  }
  return false;
}

/** Runs `work` once the server is healthy. The server is gone when this settles. */
export async function withModelServer<Result>(
  { exe, model }: { readonly exe: string; readonly model: string },
  { signal, timers }: { readonly signal: AbortSignal; readonly timers: Timers },
  work: (post: PostJson) => Promise<Result>,
  startsLeft = MOST_STARTS,
): Promise<Result> {
  const access = { port: await freePort(), key: randomBytes(32).toString('hex') };
  signal.throwIfAborted();
  // The key is no argument, because other users can see those.
  const program = startProcess(exe, argumentsFor(model, access.port), signal, { LLAMA_API_KEY: access.key });
  program.output.resume();
  try {
    const isHealthy = await withDeadline((limit) => becomesHealthy(program, access, limit, timers), {
      timeoutMs: START_LIMIT_MS,
      timeoutError: () => failure('MODEL_START_FAILED'),
      timers,
      signal,
    });
    if (isHealthy) return await work((route, body) => requestJson(access, route, body, signal));
  } finally {
    await program.stop();
  }
  if (startsLeft === 1) throw failure('MODEL_START_FAILED');
  return withModelServer({ exe, model }, { signal, timers }, work, startsLeft - 1);
}
