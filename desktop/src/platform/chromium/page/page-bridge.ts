// The host's end of the channel to one page. The control session identifies the sender, so no page can forge it.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { SerialQueue } from '../../../shared/async.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { asRecord } from '../../../shared/values.ts';
import type { Reply } from '../../request-router.ts';
import type { PageTarget } from '../browser/browser.ts';
import { hostWorldScript, pageWorldScript } from './bridge-injection.ts';
import type { HostMessage, HostWorld, PageMessage, PageRequest } from './bridge-injection.ts';
import { hostWireFormat } from './wire-format.ts';

const WORLD_NAME = 'host';
/** The control protocol copies and escapes a text several times: 500 products would take it most of a second. */
const DOWNLOAD_FROM_LENGTH = 128 * 1024;

export interface PageBridgeCallbacks {
  answer(kind: string, values: readonly unknown[]): Promise<Reply>;
  /** The user drags the window by its content to that place. */
  drag(place: { x: number; y: number }): void;
}

/** Returns null for a malformed message. Only a compromised page sends one, and it gets no reply. */
function readPageMessage(text: string): PageMessage | null {
  let message;
  try {
    message = asRecord(hostWireFormat.read(text));
  } catch {
    return null;
  }
  const { type, id, kind, values, x, y } = message;
  if (type === 'request' && typeof id === 'number' && typeof kind === 'string' && Array.isArray(values))
    return { type, id, kind, values };
  if (type === 'drag' && Number.isInteger(x) && Number.isInteger(y)) return { type, x: Number(x), y: Number(y) };
  return null;
}

function writeReply(id: number, reply: Reply): string {
  try {
    return hostWireFormat.write({ type: 'reply', id, reply } satisfies HostMessage);
  } catch (error) {
    return writeReply(id, { ok: false, message: errorMessage(error) });
  }
}

const callIn = (executionContextId: number, name: keyof HostWorld, value: string | boolean) => ({
  executionContextId,
  functionDeclaration: `(value) => ${name}(value)`,
  arguments: [{ value }],
});

export class PageBridge {
  /** The long message that the page is downloading, under a path that only its isolated world knows. */
  readonly downloads = new Map<string, string>();
  readonly #target: PageTarget;
  readonly #callbacks: PageBridgeCallbacks;
  /** The isolated world of the top frame's present document. */
  #world: number | undefined;
  readonly #deliveries = new SerialQueue();
  #queued = 0;

  constructor(target: PageTarget, callbacks: PageBridgeCallbacks) {
    this.#target = target;
    this.#callbacks = callbacks;
    target.page.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === WORLD_NAME && context.auxData.frameId === target.id) this.#world = context.id;
    });
    target.page.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      const message = executionContextId === this.#world ? readPageMessage(payload) : null;
      if (message?.type === 'request') void this.#answer(executionContextId, message);
      if (message?.type === 'drag') callbacks.drag({ x: message.x, y: message.y });
    });
  }

  /** Applies to every later document. The page's script runs first: it must be listening when the port is sent. */
  async install(bridgeFile: string | undefined): Promise<void> {
    const { page } = this.#target;
    const pageScripts = bridgeFile ? [{ source: pageWorldScript(await readFile(bridgeFile, 'utf8')) }] : [];
    const scripts = [...pageScripts, { source: hostWorldScript, worldName: WORLD_NAME }];
    await Promise.all([
      // Without it the binding reaches no later document.
      page.call('Runtime.enable'),
      // Otherwise the first stack trace makes the browser parse the page's whole script a second time.
      page.call('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      page.call('Runtime.addBinding', { name: 'hostSend', executionContextName: WORLD_NAME }),
      ...scripts.map((script) => page.call('Page.addScriptToEvaluateOnNewDocument', script)),
    ]);
  }

  send(kind: string, payload: unknown): void {
    this.#deliver(this.#world, hostWireFormat.write({ type: 'event', kind, payload } satisfies HostMessage));
  }

  keepAwake(on: boolean): void {
    this.#call(this.#world, 'keepAwake', on);
  }

  /** The reply goes to the document that asked: after a reload, the same id means another request. */
  async #answer(world: number, { id, kind, values }: PageRequest): Promise<void> {
    this.#deliver(world, writeReply(id, await this.#callbacks.answer(kind, values)));
  }

  /** Messages arrive in the order of these calls: one that follows a download waits for it. */
  #deliver(world: number | undefined, text: string): void {
    const long = text.length >= DOWNLOAD_FROM_LENGTH;
    if (!long && this.#queued === 0) return this.#call(world, 'receive', text);
    this.#queued++;
    void this.#deliveries.run(async () => {
      const downloaded = long && (await this.#tryDownload(world, text));
      if (!downloaded) this.#call(world, 'receive', text);
      this.#queued--;
    });
  }

  /** Returns false if the page's content policy forbids the download, or if the document is gone. */
  async #tryDownload(world: number | undefined, text: string): Promise<boolean> {
    if (world === undefined) return false;
    const path = `/${randomUUID()}.json`;
    this.downloads.set(path, text);
    const call = { ...callIn(world, 'download', path), awaitPromise: true };
    const [outcome] = await Promise.allSettled([this.#target.page.call('Runtime.callFunctionOn', call)]);
    this.downloads.delete(path);
    return outcome.status === 'fulfilled' && !outcome.value.exceptionDetails;
  }

  #call(world: number | undefined, name: keyof HostWorld, value: string | boolean): void {
    if (world !== undefined) this.#target.page.tell('Runtime.callFunctionOn', callIn(world, name, value));
  }
}
