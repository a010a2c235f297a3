// Loaded into the host before its own code. It copies all that the host sends to a window or hands to a child process
// into one file for each receiver. It sits below the bridge and the gateway, so that a new kind of message cannot pass it.
import { ChildProcess } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { ServerResponse, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import { DevToolsPipe } from '../../desktop/src/platform/chromium/browser/devtools-pipe.ts';
import { asRecord, textOf } from '../../desktop/src/shared/values.ts';

const folder = process.env.TINGFAN_TAP_FOLDER!;

function copy(place: string, content: unknown): void {
  if (typeof content === 'string' || content instanceof Uint8Array) appendFileSync(join(folder, place), content);
}

/** A window's address begins with its role. All dialogs count as one. */
const roleAt = (address: unknown) => /([a-z]+)(?:-\d+)?\.localhost/.exec(textOf(address))?.[1];

/** Calls `look` before every call of that method. */
function tap<Target extends object>(
  target: Target,
  method: string,
  look: (self: Target, ...values: unknown[]) => void,
) {
  const original = Reflect.get(target, method) as (...values: unknown[]) => unknown;
  Reflect.set(target, method, function (this: Target, ...values: unknown[]) {
    look(this, ...values);
    return original.apply(this, values);
  });
}

// Replies, events and scripts.
const { attach } = DevToolsPipe.prototype;
DevToolsPipe.prototype.attach = function (sessionId) {
  const session = attach.call(this, sessionId);
  let role = 'blank';
  session.on('Runtime.executionContextCreated', ({ context }) => (role = roleAt(asRecord(context).origin) ?? role));
  for (const method of ['call', 'tell'])
    tap(session, method, (_session, _command, parameters) => copy(`page ${role}`, `${JSON.stringify(parameters)}\n`));
  return session;
};

// Documents, and the long messages that a page downloads.
tap(ServerResponse.prototype, 'end', ({ req }, content) => copy(`page ${roleAt(req.headers.host)}`, content));

// A server's frames are not masked, so the socket's bytes hold them as they are, close reasons included.
tap(WebSocketServer.prototype, 'handleUpgrade', (_server, request) => {
  const { socket, headers } = request as IncomingMessage;
  tap(socket, 'write', (_socket, bytes) => copy(`gateway to ${roleAt(headers.origin)}`, bytes));
});

// The options hold the command line and the environment.
tap(ChildProcess.prototype, 'spawn', (_child, options) => {
  const { args, envPairs } = asRecord(options);
  copy('child processes', `${JSON.stringify([args, envPairs])}\n`);
});
