// The entry of the reader process. A worker thread parses; the main thread watches the memory and talks to the host.
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import { DOCUMENT_REFUSALS } from '../../shared/product-knowledge/document-refusals.ts';
import { Refusal } from './parsing/refusal.ts';
import type { DocumentParseJob, DocumentParseResult } from './reader-messages.ts';

const MAX_HEAP_MB = 384;
const WATCH_INTERVAL_MS = 100;

const UNSAFE = { error: DOCUMENT_REFUSALS.outOfMemory };
const UNREADABLE = { error: DOCUMENT_REFUSALS.unreadable };

/** `process.exit` would wait for a worker that is busy in native code. */
const die = () => process.kill(process.pid, 'SIGKILL');

function supervise(job: DocumentParseJob): void {
  const { promise: answer, resolve } = Promise.withResolvers<DocumentParseResult | null>();
  new Worker(new URL(import.meta.url), { workerData: job, resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB } })
    .on('message', resolve)
    .on('error', () => resolve(UNSAFE))
    .on('exit', () => resolve(null));
  setInterval(() => {
    if (process.memoryUsage.rss() > job.maxProcessBytes) resolve(UNSAFE);
  }, WATCH_INTERVAL_MS);
  // The host ends this process when it has the answer.
  void answer.then((result) => (result ? process.send?.(result) : die()));
}

async function parse({ bytes, extension }: DocumentParseJob): Promise<DocumentParseResult> {
  const { parseDocument } = await import('./parsing/parse-document.ts');
  try {
    return await parseDocument(bytes, extension);
  } catch (error) {
    return error instanceof Refusal ? { error: error.message } : UNREADABLE;
  }
}

// No top-level `await`: a single executable can load this file only by `require`.
if (isMainThread) process.once('message', supervise).on('disconnect', die);
else void parse(workerData).then((result) => parentPort?.postMessage(result));
