// Reads a PDF's text, and renders the pages that show a picture or have almost no text.
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { MessageChannel } from 'node:worker_threads';
import { createCanvas } from '@napi-rs/canvas';
import { getDocument, OPS, PDFWorker, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
// @ts-expect-error -- the package has no types for its worker
import { WorkerMessageHandler } from 'pdfjs-dist/legacy/build/pdf.worker.mjs';
import type { PDFOperatorList } from 'pdfjs-dist/types/src/display/api.js';
import { errorMessage } from '../../../shared/errors.ts';
import { DOCUMENT_REFUSALS, pdfPageRefusal } from '../../../shared/product-knowledge/document-refusals.ts';
import { asRecord } from '../../../shared/values.ts';
import { LIMITS, MIN_PAGE_CHARS, OCR_IMAGE } from '../limits.ts';
import type { DocumentContent } from './document-content.ts';
import { isGarbled, textOfItems } from './pdf-text.ts';
import { Refusal } from './refusal.ts';

const MAX_SCALE = 2;
/** The `stream` field of the message in which the library's worker reports a failed stream. */
const STREAM_ERROR = 5;

const IMAGE_OPERATIONS = new Set<number>(
  Object.entries(OPS).flatMap(([name, operation]) => (/^paint.*Image/.test(name) ? [operation] : [])),
);

/** The outline of one letter takes some hundred numbers. */
const MAX_BLANK_OUTLINES = 100 * MIN_PAGE_CHARS;

const libraryFolder = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));

const READING_RULES = {
  stopAtErrors: true,
  disableFontFace: true,
  useWorkerFetch: false,
  maxImageSize: LIMITS.pixels,
  canvasMaxAreaInBytes: LIMITS.pixels * 4,
  // The library wants a forward slash at the end, also on Windows.
  cMapUrl: `${libraryFolder}/cmaps/`,
  standardFontDataUrl: `${libraryFolder}/standard_fonts/`,
  wasmUrl: `${libraryFolder}/wasm/`,
  iccUrl: `${libraryFolder}/iccs/`,
};

/** When a page's stream fails, the library delivers part of the page. Only the messages of its worker tell. */
function startWatchedWorker() {
  const { port1, port2 } = new MessageChannel();
  let streamFailed = false;
  port1.on('message', (message) => {
    if (asRecord(message).stream === STREAM_ERROR) streamFailed = true;
  });
  WorkerMessageHandler.initializeFromPort(port2);
  const worker = PDFWorker.create({ port: port1 as never });
  return {
    worker,
    /** Refuses with `message` when a stream has failed, whether or not `work` noticed it. */
    whole: <Result>(work: Promise<Result>, message: string) =>
      work.finally(() => {
        if (streamFailed) throw new Refusal(message);
      }),
    stop(): void {
      worker.destroy();
      port1.close();
    },
  };
}

type WatchedWorker = ReturnType<typeof startWatchedWorker>;

const textOfPage = async (page: PDFPageProxy) => textOfItems((await page.getTextContent()).items);

async function renderPage(page: PDFPageProxy): Promise<Buffer> {
  const natural = page.getViewport({ scale: 1 });
  const scale = Math.min(MAX_SCALE, OCR_IMAGE.width / natural.width, OCR_IMAGE.height / natural.height);
  const viewport = page.getViewport({ scale });
  const { width, height } = viewport;
  if (!(width > 0 && height > 0 && width * height <= LIMITS.pixels)) throw new Refusal(DOCUMENT_REFUSALS.pdfPageSize);
  const canvas = createCanvas(Math.ceil(width), Math.ceil(height));
  await page.render({ canvas: canvas as never, viewport, background: 'white' }).promise;
  return canvas.encode('png');
}

/** Printers have letters turned into shapes, which look like text and hold none. */
function showsShapes({ fnArray, argsArray }: PDFOperatorList): boolean {
  const paths = argsArray.flatMap((values, index) => (fnArray[index] === OPS.constructPath ? values[1] : []));
  return paths.reduce((sum, path) => sum + (path?.length ?? 0), 0) > MAX_BLANK_OUTLINES;
}

async function readPage(page: PDFPageProxy, { whole }: WatchedWorker, content: DocumentContent): Promise<void> {
  const name = `第 ${page.pageNumber} 页`;
  const damaged = pdfPageRefusal('content', page.pageNumber);
  const found = await whole(textOfPage(page), damaged);
  const text = isGarbled(found) ? '' : found;
  content.addText(`${name}文字`, text);
  const drawing = await whole(page.getOperatorList(), damaged);
  const showsPicture = drawing.fnArray.some((operation) => IMAGE_OPERATIONS.has(operation));
  if (text.trim().length < MIN_PAGE_CHARS || showsPicture) {
    const picture = await whole(renderPage(page), pdfPageRefusal('picture', page.pageNumber));
    const isBlank = text === found && !showsPicture && !showsShapes(drawing);
    await content.addImage(`${name}图片文字`, picture, isBlank ? 'blank-page' : undefined);
  }
  page.cleanup();
}

export async function readPdf(file: Buffer, content: DocumentContent): Promise<void> {
  if (!file.subarray(0, 1024).includes('%PDF-')) throw new Error('文件内容不是有效 PDF');
  const watched = startWatchedWorker();
  const loading = getDocument({ ...READING_RULES, data: new Uint8Array(file), worker: watched.worker });
  try {
    const pdf = await loading.promise;
    if (pdf.numPages > LIMITS.pages) throw new Refusal(DOCUMENT_REFUSALS.pdfPageCount);
    for (let number = 1; number <= pdf.numPages; number++) await readPage(await pdf.getPage(number), watched, content);
  } catch (error) {
    throw /password|encrypt/i.test(errorMessage(error)) ? new Refusal(DOCUMENT_REFUSALS.pdfEncrypted) : error;
  } finally {
    await loading.destroy();
    watched.stop();
  }
}
