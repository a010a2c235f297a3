// Has the OCR program read one image. It is started for that image and stopped afterwards.
import { readFile, stat } from 'node:fs/promises';
import { dirname, isAbsolute, relative } from 'node:path';
import type { OcrLine } from '../../shared/product-knowledge/product-documents.ts';
import { finite, list, readOrRefuse, record, where, type Reader } from '../../shared/readers.ts';
import { asRecord, parseJson } from '../../shared/values.ts';
import { MAX_RESPONSE_BYTES, startProcess, THREADS, type ChildProgram } from './child-program.ts';
import { failure } from './failures.ts';
import { OCR_MODELS, type OcrFiles } from './manifest.ts';
import { operation, type LocalAiContext, type LocalAiOptions } from './operation.ts';
import { runtimeFiles } from './runtime-files.ts';
import { validString } from './valid-string.ts';

export const OCR_MODEL = 'PP-OCRv4';
const OCR_LIMIT_MS = 120_000;
const MAX_IMAGE_BYTES = 32 * 1024 * 1024;
const MAX_LINES = 10_000;
const READY = 'OCR init completed.';
const REPLY_CODES = { text: 100, noText: 101 } as const;

export interface OcrResult {
  readonly lines: readonly OcrLine[];
  readonly model: string;
}

/**
 * The list reader gets the count as its maximum, and the condition then refuses shorter lists, so
 * a box with three points fails.
 */
const exactly = <Item>(count: number, reader: Reader<Item>) =>
  where(list(reader, count), (items) => items.length === count);
const coordinate = where(finite, (value) => Math.abs(value) <= 100_000);
const replyEntry = record({
  text: validString(10_000),
  score: where(finite, (score) => score >= 0 && score <= 1),
  box: exactly(4, exactly(2, coordinate)),
});

/**
 * The size is checked before anything is loaded into memory. A folder is refused with the same
 * code as a file that is too large, and an error from stat, such as for a missing file, ends up as
 * OCR_FAILED in the operation.
 */
async function readImage(imagePath: string): Promise<Buffer> {
  if (!isAbsolute(imagePath)) throw failure('INPUT_INVALID');
  const status = await stat(imagePath);
  if (!status.isFile() || status.size > MAX_IMAGE_BYTES) throw failure('IMAGE_TOO_LARGE');
  return readFile(imagePath);
}

function argumentsFor(files: OcrFiles): string[] {
  // The program gets one models folder and the model files relative to it, so the folder of the
  // det file serves as the base for all four.
  const models = dirname(files.det);
  return [
    '--ensureAscii=1',
    `--numThread=${THREADS}`,
    '--maxSideLen=2560',
    `--models=${models}`,
    ...OCR_MODELS.map((model) => `--${model}=${relative(models, files[model]).replaceAll('\\', '/')}`),
  ];
}

/** Sends the image once the program is ready, and returns the first whole line that begins with a brace. */
async function exchange({ input, output }: ChildProgram, image: Buffer): Promise<string> {
  let received = Buffer.alloc(0);
  let sent = false;
  for await (const piece of output) {
    // Everything received is kept and searched again with each piece, because the ready message, a
    // line or a character of several bytes may be cut between two pieces.
    received = Buffer.concat([received, piece]);
    // The limit counts all the output so far, log lines included, and not just the reply.
    if (received.length > MAX_RESPONSE_BYTES) throw failure('OUTPUT_TOO_LARGE');
    if (!sent && received.includes(READY)) {
      sent = true;
      input.write(`${JSON.stringify({ image_base64: image.toString('base64') })}\n`);
    }
    // What follows the last line break may be unfinished, so it is left out: after `{"code":1`
    // without a break the loop waits for more.
    const wholeLines = received.toString().split('\n').slice(0, -1);
    const reply = wholeLines.map((line) => line.trim()).find((line) => line.startsWith('{'));
    if (reply) return reply;
  }
  // The output has ended without a reply, which is what happens when the program exits early.
  throw failure('PROCESS_FAILED');
}

/**
 * Code 101 is a success with no lines, and any code other than 100 and 101 is OCR_FAILED. A single
 * entry that breaks the rules refuses the whole reply, so no partial result is returned.
 */
function linesOf(replyLine: string): OcrLine[] {
  const reply = parseJson(replyLine);
  if (reply === undefined) throw failure('OUTPUT_INVALID');
  const { code, data } = asRecord(reply);
  if (code === REPLY_CODES.noText) return [];
  if (code !== REPLY_CODES.text || !Array.isArray(data) || data.length > MAX_LINES) throw failure('OCR_FAILED');
  return data.map((entry) => {
    const { text, score, box } = readOrRefuse(replyEntry, entry, () => failure('OUTPUT_INVALID'));
    return { text, confidence: score, box };
  });
}

export function createImageRecognizer({ manifest, timers }: LocalAiContext) {
  const rules = { limitMs: OCR_LIMIT_MS, timers, otherFailure: 'OCR_FAILED' } as const;
  return (imagePath: string, options: LocalAiOptions = {}): Promise<OcrResult> =>
    operation(options, rules, async ({ signal, report }) => {
      report('verifying-runtime', 0, 1);
      const files = await runtimeFiles(manifest, options.runtimeDir, 'ocr', signal);
      const image = await readImage(imagePath);
      signal.throwIfAborted();
      report('ocr', 0, 1);
      const program = startProcess(files.exe, argumentsFor(files), signal);
      // The program is stopped after a failure as well as after a reply, and finally waits for a
      // promise that stop returns, so the operation keeps its guard until then.
      const reply = await exchange(program, image).finally(program.stop);
      // A cancel or timeout that came while the program was being stopped still wins over a reply
      // already received.
      signal.throwIfAborted();
      const lines = linesOf(reply);
      report('ocr', 1, 1);
      return { lines, model: OCR_MODEL };
    });
}
