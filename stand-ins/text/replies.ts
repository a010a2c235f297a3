// The text stand-in's replies: the healthy one, and one for each fault.
import { randomUUID } from 'node:crypto';
import { STATUS_CODES, type ServerResponse } from 'node:http';

const JSON_TYPE = { 'Content-Type': 'application/json' };

export interface Answer {
  readonly model: string;
  readonly content: string;
  /** A rough figure: the stand-in has no tokenizer. */
  readonly promptTokens: number;
}

/**
 * The code is the status text in snake case, so 429 gives "too_many_requests". An undefined
 * `message`, which `status(401)` passes on, falls back to the status text as well.
 */
export function sendError(response: ServerResponse, status: number, message = STATUS_CODES[status]): void {
  const type = status < 500 ? 'invalid_request_error' : 'internal_error';
  const code = STATUS_CODES[status]?.toLowerCase().replaceAll(' ', '_');
  response.writeHead(status, JSON_TYPE).end(JSON.stringify({ error: { message, type, code } }));
}

function completion(
  { model, content, promptTokens }: Answer,
  { finish = 'stop', message = {}, miscount = 0 } = {},
): string {
  // Three characters count as one token, rounded up: 10 characters make 4. `miscount` goes into
  // the total alone, so that the total no longer equals the sum of its parts.
  const completionTokens = Math.ceil(content.length / 3);
  return JSON.stringify({
    id: `chatcmpl-${randomUUID()}`,
    object: 'chat.completion',
    model,
    choices: [{ index: 0, finish_reason: finish, message: { role: 'assistant', content, ...message } }],
    usage: {
      prompt_tokens: promptTokens,
      completion_tokens: completionTokens,
      total_tokens: promptTokens + completionTokens + miscount,
    },
  });
}

type Reply = (response: ServerResponse, answer: Answer) => void;

const status =
  (code: number, message?: string): Reply =>
  (response) =>
    sendError(response, code, message);
const body =
  (bodyOf: (answer: Answer) => string | Buffer): Reply =>
  (response, answer) =>
    response.writeHead(200, JSON_TYPE).end(bodyOf(answer));
/**
 * The text is changed before `completion` runs, so the token count belongs to the changed text.
 */
const content = (change: (content: string) => string) =>
  body((answer) => completion({ ...answer, content: change(answer.content) }));

/**
 * `body` passes the answer alone, so the defaults of `completion` apply: finish "stop", nothing
 * added to the message, a correct total.
 */
export const healthyReply = body(completion);

/**
 * Some faults leave valid JSON on purpose: "oversized-body" is padded with spaces to at least
 * 2,097,152 characters. In "not-utf8", latin1 writes ÿ as the single byte FF, which never occurs
 * in UTF-8. "paraphrased-quote" alters only the first quote and leaves content without one as it
 * was.
 */
export const FAULTY_REPLIES = {
  'status-401': status(401),
  'status-403': status(403),
  'status-429': status(429),
  'status-500': status(500),
  arrears: status(400, 'Access denied, please make sure your account is in good standing.'),
  'wrong-workspace': status(400, 'Workspace endpoint is invalid.'),
  'bill-overdue': status(429, 'The postpaid bill is overdue.'),
  'free-tier-spent': status(403, 'The free tier of the model has been exhausted.'),
  'long-refusal': status(400, 'model '.repeat(150_000)),
  redirect: (response) => response.writeHead(302, { Location: '/elsewhere' }).end(),
  // Neither this nor "stalled-body" ends the response, so the connection stays open until the
  // client gives up or the server closes it. "cut-off-body" destroys it in the callback of the
  // write, after the first bytes were handed over.
  silence() {},
  'stalled-body': (response) => response.writeHead(200, JSON_TYPE).write('{"id":'),
  'cut-off-body': (response) => response.writeHead(200, JSON_TYPE).write('{"id":', () => response.destroy()),
  'oversized-body': body((answer) => completion(answer).padEnd(2 ** 21)),
  'not-utf8': body((answer) => Buffer.from(completion({ ...answer, content: '{"facts":[],"":"\u00ff"}' }), 'latin1')),
  'other-content-type': (response, answer) =>
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(completion(answer)),
  'not-json': body(() => '<html>'),
  'no-choices': body(() => '{}'),
  'length-limit': body((answer) => completion(answer, { finish: 'length' })),
  reasoning: body((answer) => completion(answer, { message: { reasoning_content: '让我想一想。' } })),
  'markdown-fence': content((text) => `\`\`\`json\n${text}\n\`\`\``),
  'paraphrased-quote': content((text) => text.replace('"quote":"', '"quote":"换句话说')),
  'no-facts': content(() => '{"facts":[]}'),
  'wrong-usage': body((answer) => completion(answer, { miscount: 1 })),
} satisfies Record<string, Reply>;

/**
 * Because the table is checked by `satisfies` and not annotated, its keys stay literal, and a new
 * entry becomes a fault that tests can name.
 */
export type TextFault = keyof typeof FAULTY_REPLIES;
