// Why a provider refuses a connection: that stands in the body of its HTTP answer, or in the reason of its close.
import type { IncomingMessage } from 'node:http';
import type { WebSocket } from 'ws';
import { accountRefusalIn } from '../shared/providers/account-refusal.ts';
import { systemTimers, type Timers } from '../shared/timers.ts';

const LONGEST_ANSWER = 4096;
/** Some servers leave the line open. The time limit of the opening would then pass for the reason. */
const ANSWER_WITHIN_MS = 1000;

/** Returns what the page may know of the provider's text: whether it refuses the account, and why. */
export function refusalNote(text: string): string {
  const refusal = accountRefusalIn(text);
  return refusal ? ` (${refusal})` : '';
}

/** Reads why an upgrade was refused. Calls `tell` once, with the status and the note. */
export function readRefusal(answer: IncomingMessage, timers: Timers, tell: (status: number, note: string) => void) {
  const { statusCode = 0 } = answer;
  const deadline = timers.setTimer(() => answer.destroy(), ANSWER_WITHIN_MS);
  let body = '';
  answer
    .setEncoding('utf8')
    .on('data', (part: string) => (body += part).length > LONGEST_ANSWER && answer.destroy())
    .on('error', () => {})
    .on('close', () => {
      timers.clearTimer(deadline);
      // A proxy or a server in trouble says nothing about the account.
      tell(statusCode, statusCode >= 400 && statusCode < 500 ? refusalNote(body) : '');
    });
}

/** Without this, the error of a refused socket has only the status. */
export function explainRefusal(socket: WebSocket, timers: Timers = systemTimers): void {
  socket.on('unexpected-response', (_request, answer: IncomingMessage) =>
    readRefusal(answer, timers, (status, note) =>
      socket.emit('error', new Error(`Unexpected server response: ${status}${note}`)),
    ),
  );
}
