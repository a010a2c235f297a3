// The host's end of the messaging, the same on every platform: one handler per kind; errors travel as text.
import { errorMessage } from '../shared/errors.ts';
import type { Messaging, PageIdentity, RequestHandler } from './platform.ts';

export type Reply = { readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly message: string };

export interface RequestRouter extends Messaging {
  /** Starts the handler before it returns, which is what keeps a page's requests in order. Never rejects. */
  answer(from: PageIdentity, kind: string, values: readonly unknown[]): Promise<Reply>;
}

export function createRequestRouter(): RequestRouter {
  const handlers = new Map<string, RequestHandler>();
  return {
    handle(kind, handler) {
      if (handlers.has(kind)) throw new Error(`A second handler for ${kind}`);
      handlers.set(kind, handler);
      return () => {
        if (handlers.get(kind) === handler) handlers.delete(kind);
      };
    },
    async answer(from, kind, values) {
      try {
        const handler = handlers.get(kind);
        if (!handler) throw new Error(`No handler for ${kind}`);
        return { ok: true, value: await handler(from, ...values) };
      } catch (error) {
        return { ok: false, message: errorMessage(error) };
      }
    },
  };
}
