// One chat completion at a time against the seller's own text model, with a deadline and bounds on both directions.
import { boundedExchange, type ReplyHead } from '../../base/bounded-request.ts';
import type { Fetch } from '../../base/network.ts';
import { unlessAborted, withDeadline } from '../../shared/async.ts';
import { errorCode } from '../../shared/errors.ts';
import type { ContextTextConnection } from '../../shared/memory/context-memory.ts';
import { PROVIDER_HOSTS } from '../../shared/providers/provider-hosts.ts';
import * as read from '../../shared/readers.ts';
import type { Timers } from '../../shared/timers.ts';
import { decodeStrictUtf8, utf8Length } from '../../shared/utf8.ts';
import { asRecord, isPlainRecord, parseJson } from '../../shared/values.ts';
import { isWholeUpTo } from './buffer/limits.ts';
import { isCleanText, isText } from './buffer/source-rules.ts';
import {
  asAbortError,
  isPrompt,
  isRequestWith,
  MAX_CONTENT_CHARS,
  MAX_OUTPUT_TOKENS,
  type CompletionRequest,
} from './completion-request.ts';
import { normalizeLiveContextTextConfig } from './live-context-text-config.ts';

/**
 * Covers the whole exchange, including the wait for getConnection, not just the network part.
 */
export const DEADLINE_MS = 15_000;
/**
 * Measured in UTF-8 bytes, not characters. It bounds the messages first and then the finished
 * body.
 */
const MAX_REQUEST_BYTES = 256 * 1024;
/**
 * Applied to the declared Content-Length and again as the limit for the body that is read.
 */
const MAX_RESPONSE_BYTES = 128 * 1024;
/** The last of them must report the end of the body. */
const MAX_READS = 4096;
const CODE_PREFIX = 'LIVE_CONTEXT_TEXT_';

export type TokenUsage = Readonly<Record<'prompt_tokens' | 'completion_tokens' | 'total_tokens', number>>;

export interface TextClientOptions {
  /** Asked at the start of every call. */
  readonly getConnection: () => ContextTextConnection | Promise<ContextTextConnection>;
  readonly fetchFn?: Fetch;
  /**
   * Called without being awaited, and only with counts that add up, so it may not run for every
   * completion.
   */
  readonly onUsage?: (usage: TokenUsage) => unknown;
  readonly timers?: Timers;
}

/** Carries only a code: the service's own words may repeat the request. */
class TextClientError extends Error {
  readonly code: string;

  constructor(suffix: string) {
    super(CODE_PREFIX + suffix);
    // The message is the prefixed code itself, so logging either one reveals nothing more.
    this.code = this.message;
  }
}

const aborted = () => asAbortError(new TextClientError('ABORTED'));

function isValidRequest(request: CompletionRequest): boolean {
  if (!isRequestWith(request, ['messages', 'maxOutputTokens', 'temperature'])) return false;
  const { messages, maxOutputTokens, temperature } = request;
  // The cheaper checks come first: messages are serialized and measured only after their shape and
  // contents have passed. Temperature is limited to 0, the value that requestBody sends.
  return (
    isPrompt(messages) &&
    messages.every(({ content }) => isCleanText(content, MAX_REQUEST_BYTES)) &&
    // The services refuse a JSON reply format unless a message asks for it.
    messages.some(({ content }) => /json/i.test(content)) &&
    utf8Length(JSON.stringify(messages)) <= MAX_REQUEST_BYTES &&
    isWholeUpTo(maxOutputTokens, MAX_OUTPUT_TOKENS) &&
    temperature === 0
  );
}

function checkedConnection(connection: unknown): ContextTextConnection {
  // The key is split off because normalizeLiveContextTextConfig refuses any field besides endpoint
  // and model.
  const { apiKey, ...given } = asRecord(connection);
  const config = normalizeLiveContextTextConfig(given);
  // Accepts 1 to 4096 visible ASCII characters. A space or line break would otherwise end up
  // inside the Authorization header.
  if (typeof apiKey !== 'string' || !/^[!-~]{1,4096}$/.test(apiKey)) throw new TextClientError('CREDENTIALS_INVALID');
  return { ...config, apiKey };
}

function requestBody(
  { endpoint, model }: ContextTextConnection,
  { messages, maxOutputTokens }: CompletionRequest,
): string {
  // The two kinds of service turn reasoning off through different fields. It has to be off because
  // contentOf refuses an answer that carries reasoning content.
  const isDeepSeek = new URL(endpoint).hostname === PROVIDER_HOSTS.deepseek;
  const body = JSON.stringify({
    model,
    messages,
    stream: false,
    temperature: 0,
    max_tokens: maxOutputTokens,
    response_format: { type: 'json_object' },
    ...(isDeepSeek ? { thinking: { type: 'disabled' } } : { enable_thinking: false }),
  });
  // Messages that just fit the limit in isValidRequest can exceed it here, since the model name
  // and the other fields add bytes.
  if (utf8Length(body) > MAX_REQUEST_BYTES) throw new TextClientError('INPUT_INVALID');
  return body;
}

function checkHead({ status, url, redirected, headers }: ReplyHead, endpoint: string): void {
  // The url is empty for a Response built in code, as in the tests, so only a non-empty one is
  // compared with the endpoint.
  if (redirected || (url && url !== endpoint) || (status >= 300 && status < 400))
    throw new TextClientError('RESPONSE_INVALID');
  if (status === 429) throw new TextClientError('RATE_LIMITED');
  if (status === 401 || status === 403) throw new TextClientError('AUTH_FAILED');
  // Must follow the more specific status checks, or 429, 401 and 403 would all be reported as
  // HTTP_FAILED.
  if (status !== 200) throw new TextClientError('HTTP_FAILED');
  if (!/^application\/json\s*(;|$)/i.test(headers.get('Content-Type') ?? ''))
    throw new TextClientError('RESPONSE_INVALID');
  // An absent header counts as 0 and passes, because the body is bounded again while it is read. A
  // declared 131073 is one byte over and is refused at once.
  const length = headers.get('Content-Length') ?? '0';
  if (!/^\d+$/.test(length) || Number(length) > MAX_RESPONSE_BYTES) throw new TextClientError('RESPONSE_TOO_LARGE');
}

function checkChunk(chunk: unknown, number: number): void {
  // An empty chunk adds nothing to the byte total, so an endless run of them would never reach the
  // byte limit.
  if (!(chunk instanceof Uint8Array) || chunk.length === 0) throw new TextClientError('RESPONSE_INVALID');
  if (number >= MAX_READS) throw new TextClientError('RESPONSE_TOO_LARGE');
}

const tokenCount = read.whole(0, 1_000_000_000);
/**
 * Gives null unless the total is the sum of its parts: 10 and 5 with a total of 15 are kept, with
 * 16 they are dropped. Wrong usage does not fail the call.
 */
const readUsage = read.orElse(
  read.where(
    read.record<TokenUsage>({ prompt_tokens: tokenCount, completion_tokens: tokenCount, total_tokens: tokenCount }),
    (usage) => usage.total_tokens === usage.prompt_tokens + usage.completion_tokens,
  ),
  null,
);

/** Takes only a finished, plain answer that is a JSON object. */
function contentOf(choices: unknown): string {
  // Only a sole choice is read; with several, there would be no rule for picking one.
  const choice = asRecord(Array.isArray(choices) && choices.length === 1 && choices[0]);
  const { role, content, refusal, function_call, tool_calls, reasoning_content } = asRecord(choice.message);
  // Services may send null, leave the field out or send an empty list when no tool is called, and
  // all of these are accepted.
  const callsNothing =
    function_call == null && (tool_calls == null || (Array.isArray(tool_calls) && tool_calls.length === 0));
  const isPlain = callsNothing && (refusal ?? '') === '' && (reasoning_content ?? '') === '';
  // Any finish reason but 'stop', such as the one for a reached length limit, means that the text
  // may be incomplete.
  const isAnswer = choice.finish_reason === 'stop' && role === 'assistant' && isPlain;
  // The parse is only a test, and the text itself is returned for the caller to parse. An array or
  // a Markdown fence around the JSON fails here.
  if (isAnswer && isText(content, MAX_CONTENT_CHARS) && isPlainRecord(parseJson(content))) return content;
  throw new TextClientError('OUTPUT_INVALID');
}

export function createLiveContextTextClient({ getConnection, fetchFn = fetch, onUsage, timers }: TextClientOptions) {
  if (typeof getConnection !== 'function' || typeof fetchFn !== 'function') throw new TextClientError('CONFIG_INVALID');
  // Shared by all calls of this client. Another client has its own flag and does not wait for this
  // one.
  let busy = false;

  async function exchange(request: CompletionRequest, signal: AbortSignal): Promise<string> {
    // Asking anew for each call lets a changed key or model take effect on the next one.
    const connection = checkedConnection(await unlessAborted(getConnection, signal));
    const { endpoint, apiKey } = connection;
    const { body } = await boundedExchange(endpoint, signal, {
      fetch: fetchFn,
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json', Authorization: `Bearer ${apiKey}` },
      body: requestBody(connection, request),
      policy: { credentials: 'omit', cache: 'no-store', referrerPolicy: 'no-referrer', redirect: 'error' },
      maxBytes: MAX_RESPONSE_BYTES,
      checkHead: (head) => checkHead(head, endpoint),
      checkChunk,
    });
    if (!body) throw new TextClientError('RESPONSE_TOO_LARGE');
    // Bytes that are not valid UTF-8 become an empty text, which does not parse, so they end as
    // RESPONSE_INVALID too.
    const reply = parseJson(decodeStrictUtf8(body) ?? '');
    if (reply === undefined) throw new TextClientError('RESPONSE_INVALID');

    // A completion that is refused below has been paid for all the same. A failing observer must not fail the call.
    const usage = readUsage(asRecord(reply).usage);
    // The async wrapper turns a synchronous throw of the observer into a rejection, so one catch
    // covers both kinds of failure.
    if (usage) void (async () => onUsage?.(usage))().catch(() => {});
    return contentOf(asRecord(reply).choices);
  }

  async function complete(request: CompletionRequest): Promise<string> {
    if (!isValidRequest(request)) throw new TextClientError('INPUT_INVALID');
    const { signal } = request;
    if (signal?.aborted) throw aborted();
    // No await stands between this test and the assignment, so two callers cannot both get
    // through. It also stands outside the try, or a refused call would clear the flag of the
    // running one.
    if (busy) throw new TextClientError('BUSY');
    busy = true;
    let running: Promise<string> | undefined;
    try {
      const timeoutError = () => new TextClientError('TIMEOUT');
      // The promise is kept in running because the deadline can reject while the exchange itself
      // is still ending, and the finally block needs to wait for it.
      return await withDeadline((limit) => (running = exchange(request, limit)), {
        timeoutMs: DEADLINE_MS,
        timers,
        signal,
        timeoutError,
      });
    } catch (error) {
      // A cancel takes precedence over whatever error it caused.
      if (signal?.aborted) throw aborted();
      // Codes with this client's prefix pass, including CONFIG_INVALID from the configuration
      // check. Anything else, such as a failed fetch or a getConnection that throws, becomes
      // NETWORK_FAILED without its cause.
      throw errorCode(error).startsWith(CODE_PREFIX) ? error : new TextClientError('NETWORK_FAILED');
    } finally {
      // A cancelled exchange takes a moment to end, and the next one must not begin beside it.
      await Promise.allSettled([running]);
      busy = false;
    }
  }

  return Object.freeze({ complete });
}
