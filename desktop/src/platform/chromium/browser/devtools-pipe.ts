// The browser's control protocol over a pair of pipes: JSON texts, each closed by a zero byte.
import type { Readable, Writable } from 'node:stream';
import { Listeners } from '../../listeners.ts';
import type { DevToolsEvents, DevToolsResults } from './devtools-protocol.ts';

type Result<Method> = Method extends keyof DevToolsResults ? DevToolsResults[Method] : void;

/** The browser itself, or one of its pages. */
export interface Session {
  /** Fails when the browser refuses the command, and when the page or the browser is gone. */
  call<Method extends string>(method: Method, parameters?: object): Promise<Result<Method>>;
  /** Sends a command and ignores the result. Only for commands that fail just when their page is gone. */
  tell(method: string, parameters?: object): void;
  readonly on: Listeners<DevToolsEvents>['on'];
}

interface Message {
  readonly id?: number;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
  readonly sessionId?: string;
  readonly method: keyof DevToolsEvents;
  readonly params: never;
}

interface Call extends PromiseWithResolvers<unknown> {
  readonly method: string;
  readonly sessionId: string | undefined;
}

export class DevToolsPipe {
  readonly #output: Writable;
  readonly #calls = new Map<number, Call>();
  /** The open sessions; the browser's own has no id. */
  readonly #sessions = new Map<string | undefined, Listeners<DevToolsEvents>>();
  readonly browser = this.attach(undefined);
  #lastId = 0;
  #unfinished = '';

  constructor(output: Writable, input: Readable) {
    // A broken pipe means that the browser has ended, which "close" tells.
    this.#output = output.on('error', () => {});
    input.setEncoding('utf8').on('error', () => {});
    input.on('data', (text: string) => this.#read(text));
    input.on('close', () => this.#sessions.forEach((_, sessionId) => this.#detach(sessionId)));
    this.browser.on('Target.detachedFromTarget', ({ sessionId }) => this.#detach(sessionId));
  }

  attach(sessionId: string | undefined): Session {
    const events = new Listeners<DevToolsEvents>();
    this.#sessions.set(sessionId, events);
    const call = (method: string, parameters?: object) => this.#call(sessionId, method, parameters);
    return {
      call: call as Session['call'],
      tell: (method, parameters) => void call(method, parameters).catch(() => {}),
      on: events.on,
    };
  }

  async #call(sessionId: string | undefined, method: string, params?: object): Promise<unknown> {
    if (!this.#sessions.has(sessionId)) throw new Error(`${method}: the page or the browser is gone`);
    const id = ++this.#lastId;
    const call = { method, sessionId, ...Promise.withResolvers() };
    this.#calls.set(id, call);
    this.#output.write(`${JSON.stringify({ id, sessionId, method, params })}\0`);
    return call.promise;
  }

  #detach(sessionId: string | undefined): void {
    const events = this.#sessions.get(sessionId);
    this.#sessions.delete(sessionId);
    for (const [id, call] of this.#calls)
      if (call.sessionId === sessionId) this.#settle(id, { error: { message: 'the page or the browser is gone' } });
    events?.emit('detached');
  }

  #settle(id: number, { result, error }: Pick<Message, 'result' | 'error'>): void {
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }

  #read(text: string): void {
    // Only the new text is searched, or a long message would be searched once for each of its chunks.
    const texts = text.split('\0');
    texts[0] = this.#unfinished + texts[0];
    this.#unfinished = texts.pop()!;
    for (const finished of texts) {
      const message = JSON.parse(finished) as Message;
      if (message.id === undefined) this.#sessions.get(message.sessionId)?.emit(message.method, message.params);
      else this.#settle(message.id, message);
    }
  }
}
