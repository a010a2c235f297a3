// Runs the parser in a process of its own, so that no file can crash the host or take its memory.
import { fork, type ChildProcess } from 'node:child_process';
import { withDeadline } from '../../shared/async.ts';
import { DOCUMENT_REFUSALS } from '../../shared/product-knowledge/document-refusals.ts';
import type { Timers } from '../../shared/timers.ts';
import { cancellation } from './cancellation.ts';
import { LIMITS } from './limits.ts';
import { READER_ENTRY } from './reader-entry.ts';
import {
  READER_SWITCH,
  type DocumentParseJob,
  type DocumentParseResult,
  type ParsedDocument,
} from './reader-messages.ts';

/** The parser's heap limit counts neither byte arrays nor the native decoders, so the whole process has a limit too. */
const MAX_PROCESS_BYTES = 1024 ** 3;

interface IsolationOptions {
  readonly timers?: Timers;
  readonly maxProcessBytes?: number;
}

function ask(reader: ChildProcess, job: DocumentParseJob): Promise<ParsedDocument> {
  return new Promise((resolve, reject) => {
    const endedEarly = (cause: unknown) => reject(new Error('文件读取进程提前结束', { cause }));
    reader.on('error', endedEarly).on('close', endedEarly);
    reader.on('message', (result: DocumentParseResult) =>
      'error' in result ? reject(new Error(result.error)) : resolve(result),
    );
    reader.send(job);
  });
}

/** Settles only when the process is gone. */
export async function parseIsolated(
  bytes: Uint8Array,
  extension: string,
  signal?: AbortSignal,
  { timers, maxProcessBytes = MAX_PROCESS_BYTES }: IsolationOptions = {},
): Promise<ParsedDocument> {
  if (signal?.aborted) throw cancellation();
  const reader = fork(READER_ENTRY, [READER_SWITCH], {
    execArgv: [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  const closed = new Promise((resolve) => reader.on('close', resolve));
  try {
    return await withDeadline(() => ask(reader, { bytes, extension, maxProcessBytes }), {
      timeoutMs: LIMITS.parseMs,
      timeoutError: () => new Error(DOCUMENT_REFUSALS.timedOut),
      signal,
      timers,
    });
  } catch (error) {
    throw signal?.aborted ? cancellation() : error;
  } finally {
    reader.kill('SIGKILL');
    await closed;
  }
}
