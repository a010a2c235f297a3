// Why a provider refuses a connection: that stands in the body of its HTTP answer, or in the reason of its close.
import type { IncomingMessage } from 'node:http';
import type { WebSocket } from 'ws';
import { accountRefusalIn } from '../../../shared/providers/account-refusal.ts';

const LONGEST_ANSWER = 4096;

/** Returns what the page may know of the provider's text: whether it refuses the account, and why. */
export function refusalNote(text: string): string {
  const refusal = accountRefusalIn(text);
  return refusal ? ` (${refusal})` : '';
}

/** Without this, the error of a refused socket has only the status. */
export function explainRefusal(socket: WebSocket): void {
  socket.on('unexpected-response', (_request, answer: IncomingMessage) => {
    const { statusCode = 0 } = answer;
    let body = '';
    function fail(): void {
      // A proxy or a server in trouble says nothing about the account.
      const note = statusCode >= 400 && statusCode < 500 ? refusalNote(body) : '';
      socket.emit('error', new Error(`Unexpected server response: ${statusCode}${note}`));
    }
    answer
      .setEncoding('utf8')
      .on('data', (part: string) => (body += part).length > LONGEST_ANSWER && answer.destroy())
      .on('error', () => {})
      .on('close', fail);
  });
}
