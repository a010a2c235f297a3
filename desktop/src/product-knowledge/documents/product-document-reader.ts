// Reads one document on this machine into numbered blocks of text: its own text first, then the text in its pictures.
import { mkdtemp, open, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, extname, join, resolve } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import { whileHeldAsync } from '../../base/held-files.ts';
import { errorCode } from '../../shared/errors.ts';
import { DOCUMENT_REFUSALS } from '../../shared/product-knowledge/document-refusals.ts';
import type {
  EvidenceBlock,
  ImportProgressEvent,
  ProductDocument,
} from '../../shared/product-knowledge/product-documents.ts';
import { piecesOf } from '../../shared/text.ts';
import { isFailure } from '../local-ai/failures.ts';
import type { OcrResult } from '../local-ai/ocr.ts';
import { recognizeImage } from '../local-ai/product-local-ai.ts';
import { cancellation } from './cancellation.ts';
import { BLOCK_CHARS, DOCUMENT_EXTENSIONS, LIMITS, MIN_PAGE_CHARS } from './limits.ts';
import { parseIsolated } from './parse-isolated.ts';
import type { ParsedDocument } from './reader-messages.ts';

const MIN_BYTES = 8;
/**
 * A recognised line below this adds a warning but keeps its text; a confidence of exactly 0.85
 * adds none.
 */
const SURE_CONFIDENCE = 0.85;

export interface ReadOptions {
  /**
   * Checked between steps here, and also handed to the parser and, with the other options, to the
   * recogniser.
   */
  readonly signal?: AbortSignal;
  /** What it throws ends the read. */
  readonly onProgress?: (progress: ImportProgressEvent) => void;
  /**
   * Parent of the folder that holds the images during recognition; the system's temporary folder
   * if absent.
   */
  readonly tempRoot?: string;
  readonly recognizeImage?: typeof recognizeImage;
  /**
   * Not used in this module, only passed on to the recogniser.
   */
  readonly runtimeDir?: string;
}

function checkpoint({ signal }: ReadOptions): void {
  if (signal?.aborted) throw cancellation();
}

/**
 * Both `stat` calls and the read go through one handle, so they concern the same file even if its
 * path is replaced meanwhile. The size limits are checked before the read, so an oversized file is
 * never loaded.
 */
async function readUnchanged(filePath: string) {
  const file = await open(filePath);
  try {
    const before = await file.stat();
    if (!before.isFile() || before.size < MIN_BYTES || before.size > LIMITS.bytes)
      throw new Error(DOCUMENT_REFUSALS.fileSize);
    const bytes = await file.readFile();
    const after = await file.stat();
    // The length is compared too, because a read that overlaps a write can return more or fewer
    // bytes than the first `stat` promised.
    if (after.size !== before.size || after.mtimeMs !== before.mtimeMs || bytes.length !== before.size)
      throw new Error(DOCUMENT_REFUSALS.fileChanged);
    return { bytes, observedAt: before.mtime.toISOString() };
  } finally {
    await file.close();
  }
}

/**
 * Splits the text of one image into blocks of limited size. The recognised lines go with the first
 * piece alone, so a long image does not repeat them in each block.
 */
function recognizedBlocks({ lines, model }: OcrResult, label: string, imageIndex: number): Omit<EvidenceBlock, 'id'>[] {
  const whole = lines.map((line) => line.text).join('\n');
  return piecesOf(whole.trim(), BLOCK_CHARS).map((text, piece) => ({
    label,
    text,
    ocr: { model, imageIndex, lines: piece === 0 ? lines : [] },
  }));
}

const SKIPPED = {
  'blank-page': (label: string) => `${label}未能识别，已跳过；该页几乎空白，请核对原件`,
  // Without the label: a list has a photo for each product, and one line says it for all of them.
  'among-text': () => '图片里的文字没有读取，只使用了文档自身的文字。',
};

/** The OCR program reads files, so each image lies in `folder` while it is recognised. */
async function withRecognizedText({ images, ...parsed }: ParsedDocument, folder: string, options: ReadOptions) {
  const recognize = options.recognizeImage ?? recognizeImage;
  const evidence = [...parsed.blocks];
  const warnings = [...parsed.warnings];
  const total = images.length;
  // Judged by the parser's blocks alone, before any recognition: one block of at least
  // MIN_PAGE_CHARS is enough, while many shorter ones are not. Text recognised later does not
  // change it.
  const isReadable = parsed.blocks.some(({ text }) => text.length >= MIN_PAGE_CHARS);
  let ocrUsed = false;
  for (const [index, { label, bytes, dispensable }] of images.entries()) {
    checkpoint(options);
    options.onProgress?.({ stage: 'ocr', message: `正在识别图片文字 ${index + 1}/${total}`, completed: index, total });
    const imagePath = join(folder, `${index}.png`);
    await writeFile(imagePath, bytes);
    // The recogniser gets a silent `onProgress`, so its own events do not mix with the count of
    // images reported above.
    const result = await recognize(imagePath, { ...options, onProgress() {} }).catch((error: unknown) => {
      // An abort can surface as a failed recognition. Without this check first, it could be
      // recorded as a skipped image and the loop would go on.
      checkpoint(options);
      // A page that is probably blank may be skipped after any failure, a picture among the text
      // only when the runtime is missing. Even then the document must be readable without it;
      // otherwise the error ends the read.
      const maySkip = dispensable === 'blank-page' || isFailure(error, 'RUNTIME_MISSING');
      if (!dispensable || !maySkip || !isReadable) throw error;
      warnings.push({ code: 'ocr-skipped', message: SKIPPED[dispensable](label) });
      return null;
    });
    if (!result) continue;
    ocrUsed = true;
    if (result.lines.some(({ confidence }) => confidence < SURE_CONFIDENCE))
      warnings.push({ code: 'ocr-needs-review', message: `${label}有识别不确定的文字，请对照原件核对数字和型号` });
    // Ids continue from the number of blocks collected so far: after three parsed blocks, the
    // first recognised one becomes s4.
    for (const block of recognizedBlocks(result, label, index))
      evidence.push({ id: `s${evidence.length + 1}`, ...block });
    // The sum includes the parser's own text. Checking after each image stops the read before more
    // images are recognised in vain.
    if (evidence.reduce((sum, { text }) => sum + text.length, 0) > LIMITS.text)
      throw new Error(DOCUMENT_REFUSALS.tooMuchRecognizedText);
    await whileHeldAsync(imagePath, () => rm(imagePath));
  }
  return { evidence, warnings, ocrUsed };
}

/**
 * The file is read once, and the parser and the hash both use those bytes, so the hash belongs to
 * the content that was parsed. Parsing comes before the temporary folder is made, so a refused
 * document leaves no folder behind. Once the folder exists, it is removed on success, failure and
 * cancellation alike.
 */
export async function readProductDocument(filePath: string, options: ReadOptions = {}): Promise<ProductDocument> {
  checkpoint(options);
  const format = extname(filePath).slice(1).toLowerCase();
  if (!DOCUMENT_EXTENSIONS.includes(format)) throw new Error(DOCUMENT_REFUSALS.unsupportedFormat);
  const { bytes, observedAt } = await readUnchanged(filePath).catch((cause: unknown) => {
    // Only the system's own errors have a code. They would read as if this program could not write its files.
    throw errorCode(cause) ? new Error(DOCUMENT_REFUSALS.notOpened, { cause }) : cause;
  });
  checkpoint(options);
  options.onProgress?.({ stage: 'read', message: '正在本机读取文档内容' });
  const parsed = await parseIsolated(bytes, format, options.signal);

  const folder = await mkdtemp(resolve(options.tempRoot ?? tmpdir(), 'product-import-'));
  try {
    const content = await withRecognizedText(parsed, folder, options);
    // Reached when neither the parser nor the recognition gave a block, for example a scan in
    // which no text was found.
    if (content.evidence.length === 0) throw new Error(DOCUMENT_REFUSALS.noText);
    return { ...content, format, filename: basename(filePath), fileHash: sha256Digest(bytes), observedAt };
  } finally {
    // On Windows a virus scanner may hold an image for a moment.
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}
