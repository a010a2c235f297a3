// A debugging connection to one page that costs the page nothing between two calls. Playwright's own has every frame of
// every socket copied to it, which would count against the application.
import { once } from 'node:events';
import { until } from '../../../desktop/src/base/testing/until.ts';

interface Evaluation<Result> {
  readonly result: { readonly value: Result };
  readonly exceptionDetails?: { readonly exception: { readonly description: string } };
}

async function pagesOf(endpoint: string): Promise<{ url: string; webSocketDebuggerUrl: string }[]> {
  return (await fetch(`http://${new URL(endpoint).host}/json/list`)).json();
}

/** `endpoint` is the address that the browser announced. */
export async function connectToPage(endpoint: string, addressPrefix: string) {
  const page = await until(async () => (await pagesOf(endpoint)).find(({ url }) => url.startsWith(addressPrefix)));
  const socket = new WebSocket(page.webSocketDebuggerUrl);
  await once(socket, 'open');
  const waiting = new Map<number, PromiseWithResolvers<never>>();
  const listeners = new Map<string, (detail: never) => void>();
  let lastId = 0;

  socket.onmessage = ({ data }: MessageEvent<string>) => {
    const { id, result, error, method, params } = JSON.parse(data);
    if (method) listeners.get(method)?.(params as never);
    else if (error) waiting.get(id)!.reject(new Error(error.message));
    else waiting.get(id)!.resolve(result as never);
    waiting.delete(id);
  };
  socket.onclose = () => waiting.forEach(({ reject }) => reject(new Error(`The page ${page.url} is gone`)));

  function call<Result = void>(method: string, params = {}): Promise<Result> {
    const reply = Promise.withResolvers<never>();
    waiting.set(++lastId, reply);
    socket.send(JSON.stringify({ id: lastId, method, params }));
    return reply.promise;
  }

  return {
    call,
    on: <Detail>(method: string, listener: (detail: Detail) => void) => void listeners.set(method, listener),
    /** Runs the function in the page. The values and the result travel as JSON. */
    async evaluate<Values extends unknown[], Result>(run: (...values: Values) => Result, ...values: Values) {
      const expression = `(${run.toString()})(...${JSON.stringify(values)})`;
      const options = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await call<Evaluation<Awaited<Result>>>('Runtime.evaluate', options);
      if (exceptionDetails) throw new Error(exceptionDetails.exception.description);
      return result.value;
    },
  };
}

export type PageConnection = Awaited<ReturnType<typeof connectToPage>>;
